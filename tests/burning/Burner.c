/* Uses the burning library as any C program would:
     burner list                      a line for each recorder
     burner burn DRIVE FOLDER CHECK   CHECK: 0, 1 or 2; writes UDF, ISO 9660 and Joliet
     burner erase DRIVE */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "burning/embrix_api.h"

/* Returns 0 for null. Otherwise it prints the text and code, destroys the error and returns 1. The
   caller's pointer dangles after that, so callers must not use it again. */
static int failed(EmbrixError* error) {
    if (!error) return 0;
    char* message = errorMessage(error);
    fprintf(stderr, "%s [%d]\n", message, errorCode(error));
    freeString(message);
    error_destruct(error);
    return 1;
}

static int list(EmbrixMaster* master) {
    EmbrixError* error = NULL;
    const int32_t count = getRecorderCount(master, &error);
    for (int32_t i = 0; i < count; ++i) {
        EmbrixRecorder* recorder = recorder_construct_fromIndex(master, (uint32_t)i, &error);
        if (failed(error)) return 1;
        const int32_t letterCount = getDriveLetterCount(recorder, &error);
        /* Two kinds of memory meet here: the array comes from calloc and goes to free, while the
           strings the library puts into it go to freeString. */
        char** letters = calloc((size_t)letterCount, sizeof *letters);
        getDriveLetters(recorder, letters, (uint64_t)letterCount, &error);
        for (int32_t letter = 0; letter < letterCount; ++letter) {
            printf("%s ", letters[letter]);
            freeString(letters[letter]);
        }
        free(letters);
        if (hasMedium(recorder, &error)) {
            EmbrixMedium* medium = medium_construct(recorder, &error);
            char* type = mediaTypeName(medium, &error);
            printf("%s %s %d\n", type, mediumIsBlank(medium, &error) ? "blank" : "written", freeSectors(medium, &error));
            freeString(type);
            medium_destruct(medium);
        } else {
            printf("no medium\n");
        }
        /* The recorder goes before the error is looked at, so the early return has nothing left to
           release. */
        recorder_destruct(recorder);
        if (failed(error)) return 1;
    }
    /* A failed count is -1, so the loop is skipped and its error is printed here. */
    return failed(error);
}

/* The answer 1 lets the burn go on; 0 would stop it at this step. */
static EmbrixBool showProgress(uint64_t context, int32_t percent, int32_t stage) {
    (void)context;
    fprintf(stderr, "stage %d, %d %%\n", stage, percent);
    return 1;
}

static void showErase(uint64_t context, int32_t elapsed, int32_t expected) {
    (void)context;
    fprintf(stderr, "%d of %d s\n", elapsed, expected);
}

static void showLog(uint32_t level, const char* text) {
    fprintf(stderr, "%u: %s\n", level, text);
}

int main(int count, char** arguments) {
    EmbrixError* error = NULL;
    /* Set before the master exists, so that messages from its construction are seen too. */
    if (getenv("BURNER_LOG")) setLogCallback(showLog);
    EmbrixMaster* master = master_construct(&error);
    /* Stays 2 when the arguments are neither `list` alone nor a command with a drive. */
    int result = 2;
    if (count == 2 && strcmp(arguments[1], "list") == 0) {
        result = list(master);
    } else if (count >= 3) {
        /* An unknown drive leaves the recorder null: both branches below are skipped and failed()
           prints why. */
        EmbrixRecorder* recorder = recorder_construct_fromDriveLetter(master, arguments[2], &error);
        if (recorder && count == 5 && strcmp(arguments[1], "burn") == 0) {
            char16_t folder[4096];
            size_t length = 0;
            /* Each char becomes one UTF-16 unit, which suits ASCII paths. The limit of 4095 keeps
               the last element for the closing zero. */
            for (const char* c = arguments[3]; *c && length < 4095; ++c) folder[length++] = (char16_t)*c;
            folder[length] = 0;
            EmbrixBurnData* data = burnData_construct(1, folder, u"DCM_1");
            EmbrixBurnOptions* options = burnOptions_construct(1);
            addFileSystem(options, 1);
            addFileSystem(options, 2);
            setBurnVerification(options, (uint32_t)atoi(arguments[4]));
            EmbrixWriter* writer = writer_construct(recorder, &error);
            burn(writer, data, options, showProgress, &error);
            writer_destruct(writer);
            burnOption_destruct(options);
            burnData_destruct(data);
        } else if (recorder && strcmp(arguments[1], "erase") == 0) {
            EmbrixEraser* eraser = eraser_construct(recorder, &error);
            erase(eraser, 1, showErase, &error);
            eraser_destruct(eraser);
        }
        recorder_destruct(recorder);
        /* Failures of burn and erase arrive through the error, so the exit code does not need
           their return values. */
        result = failed(error);
    }
    master_destruct(master);
    return result;
}
