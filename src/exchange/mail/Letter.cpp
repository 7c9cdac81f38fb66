#include "exchange/mail/Letter.h"

#include <QRegularExpression>
#include <QTextDocumentFragment>
#include <QUrl>

#include "ui/language/Texts.h"

namespace {

/// Reads an HTML page piece by piece, in one pass.
class PageReader {
public:
    Letter Read(const QString& page) {
        // Matches one piece of a page: a comment, title or script, which nobody sees; a tag, captured as "h"
        // for all headings; a named character; blanks; or text. In "CRP <5" the "<" is
        // text, too, since it begins no tag.
        static const QRegularExpression pieces(
            "<!--.*?(?:-->|\\z)|<title\\b[^<]*+|<(style|script|xml)\\b[^>]*+(?<!/)>.*?(?:</\\1\\s*+>?|\\z)"
            "|<(/?)(h(?=[1-6]\\b)|[a-z!?][^\\s/>]*+)"
            "((?:[^>\"'=]++|=\\s*+(?:\"[^\"]*+\"|'[^']*+')?+|[\"'])*+)>?"
            "|(&#?\\w{1,9};)|(\\n|[^\\S\\n]++|(?:[^\\s<&]++|<(?!/?[a-z!?])|&(?!#?\\w{1,9};))++)",
            QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
        for (auto all = pieces.globalMatch(page); all.hasNext();) {
            const QRegularExpressionMatch piece = all.next();
            if (piece.hasCaptured(3))
                ReadTag(piece.captured(3).toLower(), piece.capturedLength(2) > 0, piece.captured(4));
            else if (piece.hasCaptured(5))
                ReadText(Character(piece.captured(5)));
            else if (piece.hasCaptured(6))
                ReadText(piece.captured(6));
        }
        return m_letter;
    }

private:
    // Returns the character with this name: "ä" for "&auml;". An unknown name stays as it is.
    QString Character(const QString& name) {
        QString& character = m_characters[name];
        if (character.isEmpty()) character = QTextDocumentFragment::fromHtml(name).toPlainText();
        return character.trimmed().isEmpty() ? QString(QChar::Nbsp) : character;
    }

    void ReadTag(const QString& tag, bool isEnd, const QString& rest) {
        static const QRegularExpression value(
            "(?<![\\w-])(?:href|src|start)\\s*="
            "\\s*(?|\"([^\"]{0,2000})\"|'([^']{0,2000})'|([^\\s\"'>]{0,2000}))",
            QRegularExpression::CaseInsensitiveOption);
        static const QStringList paragraphs{"blockquote", "h", "p", "pre"};
        static const QStringList blocks{"address", "caption", "center", "dd", "div",   "dl", "dt",
                                        "form",    "hr",      "li",     "ol", "table", "tr", "ul"};
        int& open = m_open[tag];
        open = std::max(0, open + (isEnd ? -1 : 1));
        const auto told = [&] { return value.match(rest).captured(1).replace("&amp;", "&"); };

        if (paragraphs.contains(tag)) m_isParagraph |= m_hasLine || isEnd;
        if (m_hasLine && (paragraphs.contains(tag) || blocks.contains(tag))) EndLine();
        if (tag == "table" || tag == "tr") EndRow();
        if (tag == "a") m_link = isEnd ? QString() : told();
        if ((tag == "ol" || tag == "ul") && isEnd && m_lists.size() > 1) m_lists.removeLast();
        if (!isEnd) {
            if (tag == "br" && m_lead.isEmpty()) EndLine();
            if (tag == "td" || tag == "th") BeginCell();
            if (tag == "ol" || tag == "ul")
                m_lists.append(tag == "ol" ? std::clamp(told().toInt(), 1, 9999) : 0);
            if (tag == "li") {
                m_lead += QString(4 * std::min<qsizetype>(m_lists.size() - 2, 9), ' ');
                m_lead += m_lists.last() > 0 ? QString::number(m_lists.last()++) + ". " : "• ";
            }
            if (const QString source = tag == "img" ? told() : QString(); source.startsWith("cid:")) {
                Begin();
                m_letter.append({{}, {}, QUrl::fromPercentEncoding(source.mid(4).toUtf8())});
            }
        }
        m_look = Look();
    }

    QTextCharFormat Look() const {
        QTextCharFormat look;
        if (m_open["b"] + m_open["strong"] + m_open["h"] > 0) look.setFontWeight(QFont::Bold);
        if (m_open["s"] + m_open["strike"] + m_open["del"] > 0) look.setFontStrikeOut(true);
        if (m_open["sup"] > 0) look.setVerticalAlignment(QTextCharFormat::AlignSuperScript);
        if (m_open["sub"] > 0) look.setVerticalAlignment(QTextCharFormat::AlignSubScript);
        if (m_link.isEmpty()) return look;
        look.setFontUnderline(true);
        look.setAnchor(true);
        look.setAnchorHref(m_link);
        look.setToolTip(ToolTipText(m_link));
        return look;
    }

    void EndLine() {
        ++m_lines;
        m_hasLine = false;
    }

    void BeginCell() {
        if (m_cells++ == 0) {
            m_hasRow = false;
            return;
        }
        m_lead += " | ";
        m_lines = m_hasRow ? 0 : 1;  // lines that ended in the cell before do not count
        m_hasLine = m_isParagraph = false;
    }

    void EndRow() {
        if (m_cells == 0) return;
        if (m_hasRow) Append(m_lead, {});
        m_lead.clear();
        m_lines = 1;
        m_cells = 0;
        m_hasLine = m_isParagraph = false;
    }

    void ReadText(const QString& text) {
        static const QRegularExpression unseen("^[\\s\\p{Z}\\p{Cf}]*$");
        const bool isTyped = m_open["pre"] > 0;
        const bool isAtStart = m_lines > 0 || !m_lead.isEmpty();
        if (isTyped && text == "\n") {
            EndLine();
        } else if (!isTyped && isAtStart && unseen.match(text).hasMatch()) {
            m_hasLine |= text.contains(QChar::Nbsp);  // alone in its line, such a blank makes an empty line
        } else if (isTyped || !text.trimmed().isEmpty()) {
            if (isAtStart) Begin();
            Append(text, m_look);
        } else if (!m_letter.last().text.endsWith(' ')) {
            Append(" ", m_look);
        }
    }

    // Writes what comes before the next text: line ends, "> " for a quotation, list marks and empty cells.
    void Begin() {
        QString start(std::min(m_lines, 2), QChar::LineSeparator);
        if (m_isParagraph && m_lines > 0) start[0] = '\n';
        if (m_letter.isEmpty()) start.clear();
        if (m_lines > 0) start += QString("> ").repeated(std::min(m_open["blockquote"], 9));
        if (!m_letter.isEmpty() && m_letter.last().text.endsWith(' ')) m_letter.last().text.chop(1);
        Append(start + m_lead, {});
        m_lead.clear();
        m_lines = 0;
        m_isParagraph = false;
        m_hasLine = m_hasRow = true;
    }

    void Append(const QString& text, const QTextCharFormat& look) {
        if (text.isEmpty()) return;
        if (m_letter.isEmpty() || !m_letter.last().picture.isEmpty() || m_letter.last().look != look)
            m_letter.append({{}, look, {}});
        m_letter.last().text += text;
    }

    Letter m_letter;
    QTextCharFormat m_look;
    QString m_link;
    QHash<QString, QString> m_characters;
    QHash<QString, int> m_open;                // how often each tag is open
    QList<int> m_lists{0};                     // the next number of each open list, or 0
    int m_lines = 1;                           // lines that have ended since the last text
    bool m_isParagraph = false;                // whether a paragraph has ended since the last text
    QString m_lead;                            // marks and empty cells in front of the next text
    int m_cells = 0;                           // cells begun in this row
    bool m_hasLine = false, m_hasRow = false;  // whether the line or the row has text
};

}  // namespace

Letter ReadPage(const QString& page) {
    return PageReader().Read(QString(page).remove('\r'));
}
