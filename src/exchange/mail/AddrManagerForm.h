#pragma once

#include "exchange/mail/AddressBook.h"
#include "ui/NyForm.h"

class AddressTable;
class QLineEdit;
class QPushButton;
class QTableView;

/// Edits the address book, and lets the user choose the recipient of a mail.
class TAddrManagerForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TAddrManagerForm(QWidget* AOwner = nullptr);

    QString FAddress;  ///< the chosen address, as FormatAddress writes it
    /// All entries as FormatAddress writes them, in the order of the list.
    QStringList GetEMailAddresses() const;

    void UpdateLanguage() override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    QWidget* MakeFields();
    void LoadAddresses();
    void EditChange();
    void SelectRow(int row);
    void Deselect();
    bool AddressIsValid();  ///< false after a message
    void AddEntry();
    void AddAddressClick();
    void ChangeEntryClick();
    void DeleteEntryClick();
    void SaveDataClick();
    void MailAddrGridDblClick();
    void SetChanged(bool changed);
    int SelectedRow() const;

    AddressBook m_book;
    AddressTable* m_entries;
    QTableView* MailAddrGrid;
    QLineEdit *m_name, *m_address;
    QPushButton *btnAdd, *btnDelete, *btnChange, *btnApply;
    QStringList Messages;
    bool m_isChanged = false;  ///< entries have changed since the file was read
};
