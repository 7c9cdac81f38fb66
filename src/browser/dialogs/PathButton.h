#pragma once

#include <QToolButton>

/// A folder's path, shortened in the middle when it does not fit. A click opens the folder.
class PathButton : public QToolButton {
    Q_OBJECT
public:
    explicit PathButton(const QString& name, QWidget* parent = nullptr);

    void SetPath(const QString& path);
    QString Path() const { return m_path; }

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QString m_path;
};
