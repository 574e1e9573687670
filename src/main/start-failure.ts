import { accessSync, constants, mkdtempSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { inspect } from 'node:util';
import { createShell } from '#platform/shell/shell.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { appendEntryDiagnostic } from './entry-diagnostics.ts';
import { getLanguage, t } from './lib/desktop/language.ts';
import { createCategoryLogger, flushLogs, getLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from './lib/system/application-directory.ts';
import {
  BASE_DEVIZOVEV_DIR_NAME,
  resolveLocalIdentitySourcePath,
} from '#main/lib/data/paths/source-directories.ts';
import { buildFixCommand } from '#main/lib/system/identity-startup/user-data-check.ts';

const log = createCategoryLogger('Start');

/** Which text of `entryTexts` a code stands for. Those of SQLite stand for all that begin with them. */
const explanations = {
  ENOSPC: 'diskFull',
  EDQUOT: 'diskFull',
  SQLITE_FULL: 'diskFull',
  EROFS: 'readOnly',
  EACCES: 'notWritable',
  EPERM: 'notWritable',
  SQLITE_READONLY: 'notWritable',
  SQLITE_CANTOPEN: 'notWritable',
  ERR_MODULE_NOT_FOUND: 'startupFailed',
  ERR_DLOPEN_FAILED: 'startupFailed',
  USER_DATA_NOT_WRITABLE: 'historicalDataUnavailable',
  CLAIM_SOURCE_ROOT_UNAVAILABLE: 'historicalDataUnavailable',
  CLAIM_SOURCE_ROOT_INVALID: 'historicalDataUnavailable',
  IDENTITY_ENVIRONMENT_UNAVAILABLE: 'historicalDataUnavailable',
  MAIN_DATABASE_INCOMPLETE: 'historicalDataUnavailable',
  CLAIM_SOURCE_ROOT_CHANGED: 'historicalDataChanged',
  SELECTIVE_COMPATIBLE_READER_REQUIRED: 'compatibleVersionRequired',
  SELECTIVE_STARTUP_DIRECTORY_MISMATCH: 'otherDirectory',
  INSTANCE_ON_ANOTHER_HOST: 'inUseElsewhere',
  INSTANCE_SILENT: 'silent',
} as const;

/** Says why the application cannot start, and what to do: in the terminal and, with a display, in a window. */
export async function reportStartFailure(error: unknown): Promise<void> {
  const { title, message } = describeStartFailure(error);
  appendEntryDiagnostic('entry.start.failed', { title, error: inspect(error) });
  log.error(title, error);
  await writeLog();
  console.error(`\n${title}\n${message}\n`);
  await showErrorBox(title, message);
}

export function describeStartFailure(error: unknown): { title: string; message: string } {
  const userData = resolveLocalIdentitySourcePath();
  const sdkRoot = path.join(homedir(), BASE_DEVIZOVEV_DIR_NAME);
  let explanation: (typeof explanations)[keyof typeof explanations] | 'unknown' = 'unknown';
  const facts = { path: userData, host: '', pid: 0, reason: errorMessage(error) };
  // The innermost cause says most.
  for (let level = error; isRecord(level); level = level.cause) {
    const details = isRecord(level.trpcDetails) ? level.trpcDetails : level;
    if (typeof details.path === 'string') facts.path = details.path;
    if (typeof details.host === 'string') facts.host = details.host;
    if (typeof details.pid === 'number') facts.pid = details.pid;
    const code = errorCode(level)?.replace(/^(SQLITE_[A-Z]+).*/, '$1');
    if (!code || !(code in explanations)) continue;
    explanation = explanations[code as keyof typeof explanations];
    facts.reason = errorMessage(level);
  }
  if (explanation === 'historicalDataUnavailable' && isOnReadOnlyDisk(facts.path)) {
    explanation = 'readOnly';
  }
  const directory = isPathInside(sdkRoot, facts.path) ? sdkRoot : userData;
  const values = {
    ...facts,
    command: explanation === 'notWritable' ? buildFixCommand(directory) : '',
    installPath: applicationDirectory(),
    logs: getLogger().getLogsDirectory(),
  };
  return {
    title: t(`entry.${explanation}.title`, values),
    message: t(`entry.${explanation}.message`, values),
  };
}

/** The start may have ended before the log had its files. Where it cannot have any, the terminal has to do. */
async function writeLog(): Promise<void> {
  await getLogger()
    .init()
    .catch(() => {});
  await flushLogs();
}

/** There, creating a folder fails as if the one above it were missing. */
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

/** In a shell of its own: the application's may be what fails, or its folder. */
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
    // Closing its window is an answer too.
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
    // The terminal has said it already.
    log.warn('The failed start could not be shown in a window', error);
  }
}
