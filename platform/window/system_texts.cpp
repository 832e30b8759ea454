#include "platform/window/system_texts.h"

#include <array>

#include "platform/base/file.h"
#include "platform/base/locale.h"

namespace {

enum Language { English, German, French, Spanish, Italian, Japanese, LanguageCount };

using Translations = std::array<const char*, LanguageCount>;

constexpr std::array<Translations, static_cast<std::size_t>(SystemText::Count)> Texts{{
    {"OK", "OK", "OK", "Aceptar", "OK", "OK"},
    {"Cancel", "Abbrechen", "Annuler", "Cancelar", "Annulla", "キャンセル"},
    {"&Abort", "A&bbrechen", "A&bandonner", "A&nular", "&Interrompi", "中止(&A)"},
    {"&Retry", "&Wiederholen", "&Réessayer", "&Reintentar", "&Riprova", "再試行(&R)"},
    {"&Ignore", "&Ignorieren", "&Ignorer", "&Omitir", "I&gnora", "無視(&I)"},
    {"&Yes", "&Ja", "&Oui", "&Sí", "&Sì", "はい(&Y)"},
    {"&No", "&Nein", "&Non", "&No", "&No", "いいえ(&N)"},
    {"Error", "Fehler", "Erreur", "Error", "Errore", "エラー"},

    {"&Restore", "&Wiederherstellen", "&Restaurer", "&Restaurar", "&Ripristina", "元のサイズに戻す(&R)"},
    {"&Move", "&Verschieben", "&Déplacer", "&Mover", "&Sposta", "移動(&M)"},
    {"&Size", "&Größe ändern", "Modifier la &taille", "&Tamaño", "&Dimensioni", "サイズ変更(&S)"},
    {"Mi&nimize", "Mi&nimieren", "Réd&uire", "Mi&nimizar", "Rid&uci a icona", "最小化(&N)"},
    {"Ma&ximize", "Ma&ximieren", "A&grandir", "Ma&ximizar", "In&grandisci", "最大化(&X)"},
    {"&Close", "S&chließen", "&Fermer", "&Cerrar", "&Chiudi", "閉じる(&C)"},

    {"&Undo\bCtrl+Z", "&Rückgängig\bStrg+Z", "&Annuler\bCtrl+Z", "&Deshacer\bCtrl+Z", "&Annulla\bCtrl+Z",
     "元に戻す(&U)\bCtrl+Z"},
    {"Cu&t\bCtrl+X", "&Ausschneiden\bStrg+X", "C&ouper\bCtrl+X", "Cor&tar\bCtrl+X", "&Taglia\bCtrl+X",
     "切り取り(&T)\bCtrl+X"},
    {"&Copy\bCtrl+C", "&Kopieren\bStrg+C", "&Copier\bCtrl+C", "&Copiar\bCtrl+C", "&Copia\bCtrl+C",
     "コピー(&C)\bCtrl+C"},
    {"&Paste\bCtrl+V", "&Einfügen\bStrg+V", "Co&ller\bCtrl+V", "&Pegar\bCtrl+V", "&Incolla\bCtrl+V",
     "貼り付け(&P)\bCtrl+V"},
    {"&Delete\bDel", "&Löschen\bEntf", "&Supprimer\bSuppr", "&Eliminar\bSupr", "&Elimina\bCanc", "削除(&D)\bDel"},
    {"Select &All\bCtrl+A", "Alles &markieren\bStrg+A", "&Tout sélectionner\bCtrl+A", "&Seleccionar todo\bCtrl+A",
     "&Seleziona tutto\bCtrl+A", "すべて選択(&A)\bCtrl+A"},

    {"&Apply", "Ü&bernehmen", "Appli&quer", "Apli&car", "A&pplica", "適用(&A)"},
    {"< &Back", "< &Zurück", "< &Précédent", "< &Atrás", "< &Indietro", "< 戻る(&B)"},
    {"&Next >", "&Weiter >", "&Suivant >", "&Siguiente >", "&Avanti >", "次へ(&N) >"},
    {"&Finish", "&Fertig stellen", "&Terminer", "&Finalizar", "&Fine", "完了(&F)"},

    {"&Open", "Ö&ffnen", "&Ouvrir", "&Abrir", "&Apri", "開く(&O)"},
    {"&Save", "&Speichern", "&Enregistrer", "&Guardar", "&Salva", "保存(&S)"},
    {"Save As", "Speichern unter", "Enregistrer sous", "Guardar como", "Salva con nome", "名前を付けて保存"},
    {"Fol&der:", "&Ordner:", "&Dossier :", "&Carpeta:", "&Cartella:", "フォルダー(&D):"},
    {"&Up", "&Höher", "&Parent", "&Subir", "S&u", "上へ(&U)"},
    {"File &name:", "Datei&name:", "&Nom :", "&Nombre:", "&Nome file:", "ファイル名(&N):"},
    {"Files of &type:", "Datei&typ:", "&Type :", "&Tipo:", "&Tipo file:", "ファイルの種類(&T):"},
    {"Save as &type:", "Datei&typ:", "&Type :", "&Tipo:", "&Tipo file:", "ファイルの種類(&T):"},
    {"'%s' already exists.\n\nWould you like to replace it?",
     "'%s' ist bereits vorhanden.\n\nMöchten Sie die Datei ersetzen?",
     "'%s' existe déjà.\n\nVoulez-vous remplacer ce fichier ?", "'%s' ya existe.\n\n¿Desea reemplazarlo?",
     "'%s' esiste già.\n\nSostituire il file?", "'%s' は既に存在します。\n\n置き換えますか?"},
    {"The file '%s' wasn't found.", "Die Datei '%s' wurde nicht gefunden.", "Le fichier '%s' est introuvable.",
     "No se encuentra el archivo '%s'.", "Il file '%s' non è stato trovato.", "ファイル '%s' が見つかりません。"},
    {"The folder '%s' wasn't found.", "Der Ordner '%s' wurde nicht gefunden.", "Le dossier '%s' est introuvable.",
     "No se encuentra la carpeta '%s'.", "La cartella '%s' non è stata trovata.", "フォルダー '%s' が見つかりません。"},
    {"The path '%s' is too long.\n\nPlease choose a shorter name or another folder.",
     "Der Pfad '%s' ist zu lang.\n\nBitte wählen Sie einen kürzeren Namen oder einen anderen Ordner.",
     "Le chemin '%s' est trop long.\n\nVeuillez choisir un nom plus court ou un autre dossier.",
     "La ruta '%s' es demasiado larga.\n\nElija un nombre más corto u otra carpeta.",
     "Il percorso '%s' è troppo lungo.\n\nScegliere un nome più breve o un'altra cartella.",
     "パス '%s' が長すぎます。\n\n短い名前か別のフォルダーを選んでください。"},
    {"The folder '%s' does not exist.\n\nWould you like to create it?",
     "Der Ordner '%s' ist nicht vorhanden.\n\nMöchten Sie ihn erstellen?",
     "Le dossier '%s' n'existe pas.\n\nVoulez-vous le créer ?", "La carpeta '%s' no existe.\n\n¿Desea crearla?",
     "La cartella '%s' non esiste.\n\nCrearla?", "フォルダー '%s' は存在しません。\n\n作成しますか?"},
    {"Choose Folder", "Ordner wählen", "Choisir un dossier", "Elegir carpeta", "Scegli cartella", "フォルダーの選択"},
    {"&Help", "Hi&lfe", "&Aide", "A&yuda", "&Guida", "ヘルプ(&H)"},

    {"Would you like to move '%s' to the trash?", "Möchten Sie '%s' in den Papierkorb verschieben?",
     "Voulez-vous mettre '%s' à la corbeille ?", "¿Desea mover '%s' a la papelera?", "Spostare '%s' nel cestino?",
     "'%s' をごみ箱に移動しますか?"},
    {"Would you like to move these %s items to the trash?",
     "Möchten Sie diese %s Objekte in den Papierkorb verschieben?",
     "Voulez-vous mettre ces %s éléments à la corbeille ?", "¿Desea mover estos %s elementos a la papelera?",
     "Spostare questi %s elementi nel cestino?", "これらの %s 項目をごみ箱に移動しますか?"},
    {"There is no trash for '%s'.\n\nWould you like to delete it for good?",
     "Für '%s' gibt es keinen Papierkorb.\n\nMöchten Sie es endgültig löschen?",
     "Il n'y a pas de corbeille pour '%s'.\n\nVoulez-vous le supprimer définitivement ?",
     "No hay papelera para '%s'.\n\n¿Desea eliminarlo definitivamente?",
     "Non c'è un cestino per '%s'.\n\nEliminarlo definitivamente?",
     "'%s' に使えるごみ箱がありません。\n\n完全に削除しますか?"},
    {"'%s' couldn't be deleted.", "'%s' konnte nicht gelöscht werden.", "'%s' n'a pas pu être supprimé.",
     "No se pudo eliminar '%s'.", "Impossibile eliminare '%s'.", "'%s' を削除できませんでした。"},
    {"'%s' couldn't be copied.", "'%s' konnte nicht kopiert werden.", "'%s' n'a pas pu être copié.",
     "No se pudo copiar '%s'.", "Impossibile copiare '%s'.", "'%s' をコピーできませんでした。"},
    {"'%s' couldn't be moved.", "'%s' konnte nicht verschoben werden.", "'%s' n'a pas pu être déplacé.",
     "No se pudo mover '%s'.", "Impossibile spostare '%s'.", "'%s' を移動できませんでした。"},
    {"'%s' couldn't be renamed.", "'%s' konnte nicht umbenannt werden.", "'%s' n'a pas pu être renommé.",
     "No se pudo cambiar el nombre de '%s'.", "Impossibile rinominare '%s'.", "'%s' の名前を変更できませんでした。"},
    {"Copying '%s'...", "'%s' wird kopiert...", "Copie de '%s'...", "Copiando '%s'...", "Copia di '%s'...",
     "'%s' をコピーしています..."},
}};

Language CurrentLanguage() {
    switch (PRIMARYLANGID(GetInterfaceLanguage())) {
        case LANG_GERMAN:
            return German;
        case LANG_FRENCH:
            return French;
        case LANG_SPANISH:
            return Spanish;
        case LANG_ITALIAN:
            return Italian;
        case LANG_JAPANESE:
            return Japanese;
        default:
            return English;
    }
}

}  // namespace

LPCSTR TextOf(SystemText text) { return Texts[static_cast<std::size_t>(text)][CurrentLanguage()]; }

std::string TextOf(SystemText text, std::string_view path) {
    constexpr std::string_view Place = "%s";
    std::string filled = TextOf(text);
    return filled.replace(filled.find(Place), Place.size(), ReadablePath(path));
}
