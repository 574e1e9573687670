import path from 'node:path';
import type { AppendDiagnostic } from '#main/lib/observability/start-log.ts';
import { ensureWritableDirectory } from '#main/lib/system/identity-startup/user-data-check.ts';
import { errorMessage } from '#shared/errors.ts';

const userDataOption = '--user-data-dir';

interface Options {
  argv: readonly string[];
  /** The system's directory for the data of applications. */
  appData: string;
  userDataDirName: string;
  appendDiagnostic: AppendDiagnostic;
}

/**
 * Returns the user-data directory, created if possible. Never throws: the bootstrap repairs or reports a
 * directory that is not writable. There is no fallback to the temporary directory, which other users share.
 */
export function resolveEntryUserDataPath(options: Options): string {
  const given = options.argv.find((argument) => argument.startsWith(userDataOption));
  const current = given
    ? path.resolve(given.slice(userDataOption.length + 1))
    : initializeEntryUserDataPath(options);
  return ensureEntryUserDataPath(current, options);
}

function initializeEntryUserDataPath(options: Options): string {
  const { userDataDirName, appendDiagnostic } = options;
  const directory = buildDefaultUserDataPath(options);
  const error = tryMakeWritable(directory);
  if (error) appendDiagnostic('entry.userData.initialize.failed', { error, userDataDirName });
  else appendDiagnostic('entry.userData.initialized', { path: directory });
  return directory;
}

function ensureEntryUserDataPath(current: string, options: Options): string {
  const { appendDiagnostic } = options;
  appendDiagnostic('entry.userData.ensure.start');
  const originalError = tryMakeWritable(current);
  if (!originalError) {
    appendDiagnostic('entry.userData.current.success', { path: current });
    return current;
  }
  const manualPath = buildDefaultUserDataPath(options);
  appendDiagnostic('entry.userData.current.failed', { error: originalError, manualPath });
  const error = tryMakeWritable(manualPath);
  if (error) {
    appendDiagnostic('entry.userData.manual.failed', { path: manualPath, error });
    console.error('[Entry] Failed to resolve userData path before loading main bundle');
    return current;
  }
  const details = { path: manualPath, originalError };
  appendDiagnostic('entry.userData.manual.success', details);
  console.warn('[Entry] Recovered userData path before loading main bundle', details);
  return manualPath;
}

function buildDefaultUserDataPath({ appData, userDataDirName }: Options): string {
  return path.join(appData, userDataDirName);
}

/** Returns the error message, or undefined on success. */
function tryMakeWritable(directory: string): string | undefined {
  try {
    ensureWritableDirectory(directory);
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}
