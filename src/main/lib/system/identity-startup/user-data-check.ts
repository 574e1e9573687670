import { accessSync, chmodSync, constants, mkdirSync, statSync } from 'node:fs';
import { CodedError } from '#shared/errors.ts';

const ownerOnly = 0o700;

/** Sees to it that the application can write its data; if it cannot, says what the user can do. */
export function ensureUserDataDirWritable(directory: string): void {
  try {
    mkdirSync(directory, { recursive: true, mode: ownerOnly });
    const { mode } = statSync(directory);
    if ((mode & ownerOnly) !== ownerOnly) chmodSync(directory, mode | ownerOnly);
    accessSync(directory, constants.R_OK | constants.W_OK | constants.X_OK);
  } catch (cause) {
    const details = { kind: 'user-data', directory, command: buildFixCommand(directory) };
    throw new CodedError('USER_DATA_NOT_WRITABLE', { details, cause });
  }
}

/** Gives the directory back to its user, for example after a start with "sudo". */
export function buildFixCommand(directory: string): string {
  // A terminal acts on control characters even inside quotes.
  if (/\p{Cc}/u.test(directory)) throw new CodedError('USER_DATA_PATH_INVALID');
  const quoted = `'${directory.replaceAll("'", String.raw`'\''`)}'`;
  return `sudo mkdir -p ${quoted} && sudo chown -R "$(whoami)" ${quoted}`;
}
