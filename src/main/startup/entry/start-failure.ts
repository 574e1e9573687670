import { accessSync, constants, mkdtempSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { inspect } from 'node:util';
import { createShell } from '#platform/shell/shell.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger, flushLogs, getLogger } from '#main/lib/logging/logger.ts';
import { appendEntryDiagnostic } from '#main/lib/observability/start-log.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import {
  BASE_DEVIZOVEV_DIR_NAME,
  resolveLocalIdentitySourcePath,
} from '#main/lib/data/paths/source-directories.ts';
import {
  buildFixCommand,
  detectTempData,
} from '#main/lib/system/identity-startup/user-data-check.ts';
import { entryText, getEntryProductName } from './entry-text.ts';

const log = createCategoryLogger('Start');

/** Maps error codes to keys of `entryTexts`. An SQLite code also covers its extended codes. */
const explanations = {
  ENOSPC: 'diskFull',
  EDQUOT: 'diskFull',
  SQLITE_FULL: 'diskFull',
  SQLITE_IOERR_SHMSIZE: 'diskFull',
  EROFS: 'readOnly',
  EACCES: 'notWritable',
  EPERM: 'notWritable',
  SQLITE_READONLY: 'notWritable',
  SQLITE_CANTOPEN: 'notWritable',
  NATIVE_MODULES_MISSING: 'startupFailed',
  ERR_MODULE_NOT_FOUND: 'startupFailed',
  ERR_DLOPEN_FAILED: 'startupFailed',
  USER_DATA_NOT_WRITABLE: 'historicalDataUnavailable',
  CLAIM_SOURCE_ROOT_UNAVAILABLE: 'historicalDataUnavailable',
  CLAIM_SOURCE_ROOT_INVALID: 'historicalDataUnavailable',
  IDENTITY_ENVIRONMENT_UNAVAILABLE: 'historicalDataUnavailable',
  MAIN_DATABASE_INCOMPLETE: 'historicalDataUnavailable',
  DATABASE_HISTORY_UNKNOWN: 'historicalDataUnavailable',
  CLAIM_SOURCE_ROOT_CHANGED: 'historicalDataChanged',
  SELECTIVE_COMPATIBLE_READER_REQUIRED: 'compatibleVersionRequired',
  IDENTITY_READER_REQUIRED: 'compatibleVersionRequired',
  SELECTIVE_STARTUP_DIRECTORY_MISMATCH: 'otherDirectory',
  INSTANCE_ON_ANOTHER_HOST: 'inUseElsewhere',
  INSTANCE_SILENT: 'silent',
  DEVICE_ENVIRONMENT_UNREADABLE: 'settingsFileUnreadable',
} as const;

/**
 * Tells the user why the application cannot start and what to do, in the terminal and, if there is a display, in
 * a window.
 */
export async function reportStartFailure(error: unknown): Promise<void> {
  const { title, message } = describeStartFailure(error);
  appendEntryDiagnostic('entry.start.failed', { title, error: inspect(error) });
  log.error(title, error);
  await writeLog();
  console.error(`\n${title}\n${message}\n`);
  await showErrorBox(title, message);
}

function describeStartFailure(error: unknown): { title: string; message: string } {
  const userData = resolveLocalIdentitySourcePath();
  const sdkRoot = path.join(homedir(), BASE_DEVIZOVEV_DIR_NAME);
  let explanation: (typeof explanations)[keyof typeof explanations] | 'unknown' = 'unknown';
  const found = {
    path: userData,
    host: '',
    pid: 0,
    reason: errorMessage(error),
    missingModules: '',
  };
  // The innermost cause is the most specific, so it overrides the outer ones.
  const seen = new Set<unknown>();
  for (let level = error; isRecord(level) && !seen.has(level); level = level.cause) {
    seen.add(level);
    const details = isRecord(level.trpcDetails) ? level.trpcDetails : level;
    if (typeof details.path === 'string') found.path = details.path;
    if (typeof details.host === 'string') found.host = details.host;
    if (typeof details.pid === 'number') found.pid = details.pid;
    if (typeof details.missingModules === 'string') found.missingModules = details.missingModules;
    const exactCode = errorCode(level) ?? '';
    const code = [exactCode, exactCode.replace(/^(SQLITE_[A-Z]+).*/, '$1')].find(
      (each) => each in explanations,
    );
    if (!code) continue;
    explanation = explanations[code as keyof typeof explanations];
    found.reason = errorMessage(level);
  }
  if (explanation === 'historicalDataUnavailable' && isOnReadOnlyDisk(found.path)) {
    explanation = 'readOnly';
  }
  const directory = isPathInside(sdkRoot, found.path) ? sdkRoot : userData;
  const tempData = directory === userData ? detectTempData() : undefined;
  const kill = process.platform === 'win32' ? 'taskkill /F /PID' : 'kill -9';
  const values = {
    ...found,
    command:
      explanation === 'notWritable'
        ? buildFixCommand(directory, tempData?.path)
        : `${kill} ${found.pid}`,
    missingModules: found.missingModules || `  - ${found.reason}`,
    productName: getEntryProductName(),
    installPath: applicationDirectory(),
    logs: getLogger().getLogsDirectory(),
  };
  return {
    title: entryText(`entry.${explanation}.title`, values),
    message: entryText(`entry.${explanation}.message`, values),
  };
}

/** Writes the buffered log, because the start may have failed before the log files were created. */
async function writeLog(): Promise<void> {
  await getLogger()
    .init()
    .catch(() => {});
  await flushLogs();
}

/** Tests for a read-only disk, where a recursive mkdir misleadingly fails with ENOENT. */
function isOnReadOnlyDisk(target: string): boolean {
  try {
    accessSync(target, constants.W_OK);
    return false;
  } catch (error) {
    const parent = path.dirname(target);
    if (errorCode(error) !== 'ENOENT' || parent === target) return errorCode(error) === 'EROFS';
    return isOnReadOnlyDisk(parent);
  }
}

/** Shows the error in a separate shell, because the application's own shell or directory may be the cause. */
async function showErrorBox(text: string, detail: string): Promise<void> {
  try {
    const dataDirectory = mkdtempSync(path.join(tmpdir(), 'start-failure-'));
    process.once('exit', () => rmSync(dataDirectory, { recursive: true, force: true }));
    const pagesDirectory = path.join(dataDirectory, 'pages');
    const shell = createShell({
      id: 'nuvikwork',
      dataDirectory,
      pagesDirectory,
      language: getLanguage,
      log,
    });
    if (shell.app.mode !== 'window') return;
    // A signal dismisses the error box.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.once(signal, () => void shell.app.quit());
    }
    await shell.app.start();
    await shell.dialogs.message(null, {
      kind: 'error',
      text,
      detail,
      buttons: [t('common.close')],
    });
    await shell.app.quit();
  } catch (error) {
    // The terminal already shows the error.
    log.warn('Failed to show the start-up error in a window', error);
  }
}
