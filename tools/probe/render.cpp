#include <optional>

#include "Commands.h"
#include "core/Error.h"
#include "picture/NoPicture.h"
#include "picture/RenderView.h"
#include "picture/ViewState.h"
#include "picture/states/PresentationState.h"

namespace {

struct Wishes {
    QString file, out, presentation;
    std::optional<std::pair<double, double>> window;  // center, width
    QSize size;
    ViewLayers layers = ViewLayer::All;
};

double numberOf(const QString& text) {
    bool ok = false;
    const double number = text.toDouble(&ok);
    if (!ok) throw UsageError();
    return number;
}

QSize sizeOf(const QString& text) {
    const QStringList sides = text.toLower().split('x');
    if (sides.size() != 2) throw UsageError();
    const QSize size(int(numberOf(sides[0])), int(numberOf(sides[1])));
    if (size.isEmpty()) throw UsageError();
    return size;
}

Wishes parse(QStringList args) {
    Wishes wishes;
    QStringList names;
    const auto next = [&args] {
        if (args.isEmpty()) throw UsageError();
        return args.takeFirst();
    };
    while (!args.isEmpty()) {
        const QString arg = args.takeFirst();
        if (arg == "--window") {
            const double center = numberOf(next());
            wishes.window = {center, numberOf(next())};
        } else if (arg == "--size") {
            wishes.size = sizeOf(next());
        } else if (arg == "--state") {
            wishes.presentation = next();
        } else if (arg == "--plain") {
            wishes.layers = ViewLayer::Picture;
        } else {
            names << arg;
        }
    }
    if (names.size() != 2) throw UsageError();
    wishes.file = names[0];
    wishes.out = names[1];
    return wishes;
}

}  // namespace

int runRender(const QStringList& args) {
    const Wishes wishes = parse(args);
    std::optional<TdcmPRObj> presentation;
    if (!wishes.presentation.isEmpty()) {
        presentation.emplace();
        if (!presentation->LoadFromFile(wishes.presentation))
            throw Error(wishes.presentation + " is no presentation state");
    }
    ViewState state = StateOfFile(FrameKey::parse(wishes.file), presentation ? &*presentation : nullptr);
    state.showTexts = true;
    if (wishes.window) {
        state.grey.center = wishes.window->first;
        state.grey.width = wishes.window->second;
        state.grey.voiTable = nullptr;
        state.grey.function.clear();
    }
    const QImage picture = RenderView(state, wishes.size, wishes.layers);
    if (picture.isNull())
        throw Error(wishes.file + " is not shown. " + WhyNoPicture(*state.image).replace('\n', ' '));
    if (!picture.save(wishes.out)) throw Error("cannot write " + wishes.out);
    return 0;
}
