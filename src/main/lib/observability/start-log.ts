import { closeSync, constants, fstatSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { resolveLocalIdentitySourcePath } from '#main/lib/data/paths/source-directories.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { getExpectedEntryAppName } from '#main/lib/system/entry-names.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';

export type AppendDiagnostic = (event: string, details?: object) => void;

/** How this launch has found its user-data directory. */
interface UserDataResolution {
  path: string;
  /** The directory that it uses unless another one is given or this one is not writable. */
  defaultPath: string;
}

const USER_DATA_DIAGNOSTIC_LOG = 'devizovev-userdata-diagnostics.log';
const maxBytes = 1024 * 1024;

const openFlags =
  constants.O_WRONLY |
  constants.O_APPEND |
  constants.O_CREAT |
  (constants.O_NOFOLLOW ?? 0) |
  (constants.O_NONBLOCK ?? 0);

/** The bytes in each file. They are read once and then counted here. */
const sizes = new Map<string, number>();
let lastResolution: UserDataResolution | undefined;

/**
 * Returns the files that record the start of the application. They lie in the temporary directory, so that they can be
 * written even if the user-data directory cannot.
 */
export function getDiagnosticLogPaths({
  platform = process.platform as string,
  temporaryDirectory = tmpdir(),
  sharedDirectory = '/tmp',
} = {}): string[] {
  const directories = [temporaryDirectory, ...(platform === 'win32' ? [] : [sharedDirectory])];
  const distinct = new Set(directories.map((directory) => path.resolve(directory)));
  return Array.from(distinct, (directory) => path.join(directory, USER_DATA_DIAGNOSTIC_LOG));
}

export function noteUserDataResolution(resolution: UserDataResolution): void {
  lastResolution = resolution;
}

/** Records an event before the application has loaded. Never throws. */
export function appendEntryDiagnostic(
  event: string,
  details: object = {},
  places: Parameters<typeof getDiagnosticLogPaths>[0] = {},
): void {
  append(event, false, { details }, places);
}

/** Records a step of the user data, the installation or the updater. Never throws. */
export function appendUserDataDiagnostic(
  event: string,
  details: object = {},
  places: Parameters<typeof getDiagnosticLogPaths>[0] = {},
): void {
  const state = {
    cachedUserDataPath: lastResolution?.path,
    shellUserDataPath: readShellUserDataPath(),
    lastResolution,
    details,
  };
  append(event, 'unavailable', state, places);
}

function readShellUserDataPath(): string {
  try {
    return resolveLocalIdentitySourcePath();
  } catch (error) {
    return `unavailable: ${errorMessage(error)}`;
  }
}

function append(
  event: string,
  isReady: boolean | 'unavailable',
  rest: object,
  places: NonNullable<Parameters<typeof getDiagnosticLogPaths>[0]>,
): void {
  const record = {
    timestamp: new Date().toISOString(),
    pid: process.pid,
    event,
    platform: places.platform ?? process.platform,
    arch: process.arch,
    appName: getExpectedEntryAppName(),
    appVersion: getApplicationVersion(),
    isPackaged: buildValues.isPackaged,
    isReady,
    resourcesPath: path.join(applicationDirectory(), 'resources'),
    execPath: process.execPath,
    tmpdir: places.temporaryDirectory ?? tmpdir(),
    homedir: homedir(),
    ...rest,
  };
  for (const file of getDiagnosticLogPaths(places)) {
    try {
      appendDiagnosticLine(file, JSON.stringify(record));
    } catch {
      // Diagnostics must never stop the start, and the other file may still work.
    }
  }
}

/** Appends a line unless the file is full. Throws if it cannot be written. */
function appendDiagnosticLine(file: string, line: string): void {
  if ((sizes.get(file) ?? 0) >= maxBytes) return;
  mkdirSync(path.dirname(file), { recursive: true });
  const descriptor = openSync(file, openFlags, 0o600);
  try {
    const found = fstatSync(descriptor);
    // The directory is shared, so another user may have put something in the file's place.
    const isForeign = process.getuid !== undefined && found.uid !== process.getuid();
    if (!found.isFile() || found.nlink > 1 || isForeign)
      throw new Error(`Not our own file: ${file}`);
    const size = sizes.get(file) ?? found.size;
    sizes.set(file, size);
    if (size < maxBytes) sizes.set(file, size + writeSync(descriptor, `${line}\n`));
  } finally {
    closeSync(descriptor);
  }
}
