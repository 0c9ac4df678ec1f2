// The desktop's own file chooser; with an extra choice Qt's, which has room for one more row.
#include <QAbstractItemView>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QGridLayout>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <algorithm>

#include "framework/gui/qt/control.h"
#include "framework/gui/qt/window.h"
#include "platform/files.h"

namespace rip {
namespace {

// Qt shows what stands before the last brackets, and filters by what stands in them.
QString name_filter(const FxFileFilter& filter) {
  QStringList patterns = translated(filter.pattern).split(';', Qt::SkipEmptyParts);
  std::replace(patterns.begin(), patterns.end(), QString("*.*"), QString("*"));
  return translated(filter.description) + " (" + patterns.join(' ') + ")";
}

// Files whose names aren't UTF-8, as older systems have left them. Qt lists none of them.
QList<QByteArray> older_names(const QString& folder) {
  QList<QByteArray> names;
  const std::string path = QFile::encodeName(folder).toStdString();
  static_cast<void>(platform::list_folder(path, [&](std::string_view name) {
    const QByteArray bytes(name.data(), qsizetype(name.size()));
    if (QFile::encodeName(QFile::decodeName(bytes)) == bytes) return;
    platform::FileInfo info;
    const platform::Error error = platform::stat_path(path + '/' + std::string(name), info);
    if (error == platform::Error::none && info.is_regular) names << bytes;
  }));
  return names;
}

class Chooser : public QFileDialog {
 public:
  explicit Chooser(const FxSelectListDescriptor& request) : QFileDialog(FxOwnerWindow()) {
    setWindowModality(Qt::ApplicationModal);
    setOption(DontUseNativeDialog, !request.extra_label.empty());
    setOption(HideNameFilterDetails);
    setOption(DontConfirmOverwrite);
    setOption(DontResolveSymlinks);
    setOption(ShowDirsOnly, request.folder);
    setOption(ReadOnly);  // else its list deletes and renames
    // The desktop's chooser takes the name of a new file only when it is asked to save.
    if (!request.must_exist && !request.folder && !request.multiple) setAcceptMode(AcceptSave);
    setFileMode(request.folder       ? Directory
                : request.multiple   ? ExistingFiles
                : request.must_exist ? ExistingFile
                                     : AnyFile);
    setWindowTitle(translated(request.title));
    setLabelText(Accept, translated(request.ok_caption));
    if (!request.path.empty()) setDirectory(to_qt(request.path));
    if (!request.folder) set_filters(request);
    if (!request.extra_label.empty()) {
      add_older_names();
      add_extra_row(request);
    }
    if (request.folder || acceptMode() == AcceptSave) offer_new_folders();
  }

  int extra_row() const { return extra_ ? extra_->currentIndex() : -1; }

  std::vector<std::string> names() const {
    std::vector<std::string> names;
    for (const QString& name : selectedFiles()) names.push_back(name_on_disk(name));
    return names;
  }

  void accept() override {
    const QStringList names = selectedFiles();
    // A folder among files is opened. Whether the files exist is the kit's question, in our words.
    if (names.isEmpty() || (names.size() == 1 && QFileInfo(names[0]).isDir())) {
      return QFileDialog::accept();
    }
    if (extra_ && extra_->currentText().isEmpty()) {
      FxBeep();
      return extra_->setFocus();
    }
    QDialog::accept();
  }

 private:
  // Qt shows many older names alike, so it is the chosen one that counts.
  std::string name_on_disk(const QString& path) const {
    const QFileInfo file(QDir::cleanPath(path));
    const QByteArray older = older_ ? older_->currentData().toByteArray() : QByteArray();
    const bool is_older = !older.isEmpty() && QFile::decodeName(older) == file.fileName();
    if (!is_older) return QFile::encodeName(file.filePath()).toStdString();
    return (QFile::encodeName(file.path()) + '/' + older).toStdString();
  }

  void set_filters(const FxSelectListDescriptor& request) {
    QStringList filters;
    for (const FxFileFilter& filter : request.filters) filters << name_filter(filter);
    setNameFilters(filters);
    selectNameFilter(filters.value(request.filter_index));
  }

  // The desktop's own chooser has a way of its own.
  void offer_new_folders() {
    auto* buttons = findChild<QDialogButtonBox*>("buttonBox");
    if (!buttons) return;
    QPushButton* button =
        buttons->addButton(translated("New Folder..."), QDialogButtonBox::ActionRole);
    button->setObjectName("new_folder");
    connect(button, &QPushButton::clicked, this, &Chooser::ask_for_new_folder);
  }

  void ask_for_new_folder() {
    auto* question = new QInputDialog(this);
    question->setAttribute(Qt::WA_DeleteOnClose);
    question->setWindowTitle(translated("New Folder"));
    question->setLabelText(translated("Name:"));
    connect(question, &QInputDialog::textValueSelected, this, [this](const QString& name) {
      if (!directory().mkdir(name)) return FxBeep();
      setDirectory(directory().filePath(name));
    });
    question->open();
  }

  QLabel* add_row(const QString& text, QComboBox& choice) {
    auto* grid = qobject_cast<QGridLayout*>(layout());
    auto* label = new QLabel(text, this);
    label->setTextFormat(Qt::PlainText);
    label->setBuddy(&choice);
    const int row = grid->rowCount();
    grid->addWidget(label, row, 0);
    grid->addWidget(&choice, row, 1);
    return label;
  }

  void add_older_names() {
    older_ = new QComboBox(this);
    older_->setObjectName("older");
    QLabel* label = add_row(translated("Older names:"), *older_);
    const auto show = [this, label] {
      older_->clear();
      for (const QByteArray& name : older_names(directory().path())) {
        older_->addItem(QString::fromLatin1(name), name);
      }
      older_->setCurrentIndex(-1);
      older_->setVisible(older_->count() > 0);
      label->setVisible(older_->count() > 0);
    };
    connect(findChild<QFileSystemModel*>(), &QFileSystemModel::rootPathChanged, this, show);
    connect(older_, &QComboBox::activated, this, [this] {
      // Of a name and a selected row the row would count.
      for (const char* list : {"listView", "treeView"}) {
        findChild<QAbstractItemView*>(list)->clearSelection();
      }
      const QString name = QFile::decodeName(older_->currentData().toByteArray());
      findChild<QLineEdit*>("fileNameEdit")->setText(directory().filePath(name));
      // Qt doesn't believe that there is such a file.
      findChild<QDialogButtonBox*>("buttonBox")->button(QDialogButtonBox::Open)->setEnabled(true);
    });
    show();
  }

  void add_extra_row(const FxSelectListDescriptor& request) {
    extra_ = new QComboBox(this);
    extra_->setObjectName("extra");
    add_row(translated(request.extra_label), *extra_);
    for (const std::string& entry : request.extra_entries) extra_->addItem(to_qt(entry));
    const auto chosen = std::ranges::find(request.extra_entries, request.extra_text);
    extra_->setCurrentIndex(int(chosen - request.extra_entries.begin()));
    setTabOrder(findChild<QComboBox*>("fileTypeCombo"), extra_);
  }

  QComboBox *extra_ = nullptr, *older_ = nullptr;
};

// The chooser goes with its parent, which the poll may close; it counts as cancelled then.
class ChooserView : public FxChooserView {
 public:
  explicit ChooserView(const FxSelectListDescriptor& request) : chooser_(new Chooser(request)) {
    QObject::connect(chooser_, &QDialog::finished, chooser_, [this] { finished_ = true; });
    chooser_->show();
  }
  ~ChooserView() override {
    if (!chooser_) return;
    if (QWidget* owner = chooser_->parentWidget()) owner->activateWindow();
    delete chooser_;
  }

  bool is_open() const override { return chooser_ && !finished_; }
  std::vector<std::string> names() const override {
    const bool is_accepted = chooser_ && chooser_->result() == QDialog::Accepted;
    return is_accepted ? chooser_->names() : std::vector<std::string>();
  }
  int filter_index() const override {
    // Qt's own chooser tells it without the patterns, the desktop's with them.
    const QString chosen = chooser_->selectedNameFilter();
    const QStringList filters = chooser_->nameFilters();
    for (int index = 0; index < filters.size(); index++) {
      if (filters[index] == chosen || filters[index].section(" (", 0, -2) == chosen) return index;
    }
    return 0;
  }
  int extra_row() const override { return chooser_->extra_row(); }

 private:
  QPointer<Chooser> chooser_;
  bool finished_ = false;
};

}  // namespace

std::unique_ptr<FxChooserView> make_file_chooser(const FxSelectListDescriptor& request) {
  return std::make_unique<ChooserView>(request);
}

}  // namespace rip
