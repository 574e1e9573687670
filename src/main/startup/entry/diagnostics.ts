import { closeSync, constants, openSync, writeSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { getExpectedEntryAppName } from '#main/lib/system/entry-names.ts';
import { buildValues } from '#shared/build-values.ts';

export type AppendDiagnostic = (event: string, details?: object) => void;

const USER_DATA_DIAGNOSTIC_LOG = 'devizovev-userdata-diagnostics.log';

/** The directory is shared, so another user may have put a link or a named pipe in the file's place. */
const openFlags =
  constants.O_WRONLY |
  constants.O_APPEND |
  constants.O_CREAT |
  (constants.O_NOFOLLOW ?? 0) |
  (constants.O_NONBLOCK ?? 0);

/**
 * Appends an event to the start-up diagnostics log. It lies in the temporary directory, so that it can be
 * written even if the user-data directory cannot. Never throws.
 */
export function appendEntryDiagnostic(
  event: string,
  details: object = {},
  {
    platform = process.platform as string,
    temporaryDirectory = tmpdir(),
    sharedDirectory = '/tmp',
    isReady = false,
  } = {},
): void {
  const record = {
    timestamp: new Date().toISOString(),
    pid: process.pid,
    event,
    platform,
    arch: process.arch,
    appName: getExpectedEntryAppName(),
    appVersion: getApplicationVersion(),
    isPackaged: buildValues.isPackaged,
    isReady,
    resourcesPath: path.join(applicationDirectory(), 'resources'),
    execPath: process.execPath,
    tmpdir: temporaryDirectory,
    homedir: homedir(),
    details,
  };
  const directories = [temporaryDirectory, ...(platform === 'win32' ? [] : [sharedDirectory])];
  for (const directory of new Set(directories.map((name) => path.resolve(name)))) {
    try {
      appendLine(path.join(directory, USER_DATA_DIAGNOSTIC_LOG), JSON.stringify(record));
    } catch {
      // Diagnostics must never stop the start, and the other directory may still work.
    }
  }
}

function appendLine(file: string, line: string): void {
  const descriptor = openSync(file, openFlags, 0o600);
  try {
    writeSync(descriptor, `${line}\n`);
  } finally {
    closeSync(descriptor);
  }
}
