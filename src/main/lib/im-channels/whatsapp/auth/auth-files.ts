import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import type { IdentityEncryptionProvider } from '#main/auth/credential/identity-safe-storage.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

export interface AuthFilesDeps {
  /** Returns the directory that holds the identity's files of the channel. */
  getChannelAuthDirectory: () => string;
  encryption: IdentityEncryptionProvider;
  /** The directory of an installation whose accounts share their files. Some of those can still be plain JSON. */
  sharedDirectory: string;
}

const DEFAULT_ACCOUNT_ID = 'default';
const accountIdPattern = /^[A-Za-z0-9_-]+$/;
const plainJson = /^\s*["[{]/;
/** The types of the library's keys, by which their files begin. */
const keyTypes = [
  'pre-key',
  'session',
  'sender-key',
  'sender-key-memory',
  'app-state-sync-key',
  'app-state-sync-version',
  'lid-mapping',
  'device-list',
  'tctoken',
  'identity-key',
];

export const CREDS_FILE = 'creds.json';
export const CREDS_BACKUP_FILE = 'creds.json.bak';
export const REACHOUT_TIMELOCK_FILE = 'reachout-timelock.json';

/** Reads and writes the encrypted files of a linked account, which all lie in one directory. */
export class WhatsAppAuthFiles {
  readonly #deps: AuthFilesDeps;

  constructor(deps: AuthFilesDeps) {
    this.#deps = deps;
  }

  getAuthDir(accountId: unknown = DEFAULT_ACCOUNT_ID): string {
    const name = typeof accountId === 'string' && accountId ? accountId : DEFAULT_ACCOUNT_ID;
    if (!accountIdPattern.test(name)) throw new CodedError('IDENTITY_OWNER_MISMATCH');
    return path.join(this.#deps.getChannelAuthDirectory(), 'auth', name);
  }

  /** Throws unless the directory belongs to the current identity and its files can be encrypted. */
  assertIdentityAuthDirectory(directory: string): void {
    const { getChannelAuthDirectory, encryption } = this.#deps;
    if (this.#isShared) return;
    const name = path.basename(directory);
    const own = path.resolve(getChannelAuthDirectory(), 'auth', name);
    if (!accountIdPattern.test(name) || path.resolve(directory) !== own) {
      throw new CodedError('IDENTITY_OWNER_MISMATCH');
    }
    if (!encryption.isEncryptionAvailable()) {
      throw new CodedError('IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE');
    }
  }

  /** Deletes the file if there is no text. */
  async writeIdentityAuthFile(
    directory: string,
    fileName: string,
    text: string | undefined,
  ): Promise<void> {
    const file = this.#locate(directory, fileName);
    if (text === undefined) {
      await rm(file, { force: true });
      return;
    }
    await mkdir(directory, { recursive: true, mode: 0o700 });
    await writeFileAtomic(file, this.#deps.encryption.encryptString(text));
  }

  /** Returns undefined if there is no such file. */
  async readIdentityAuthFile(directory: string, fileName: string): Promise<string | undefined> {
    try {
      const bytes = await readFile(this.#locate(directory, fileName));
      const text = this.#isShared ? bytes.toString() : '';
      return plainJson.test(text) ? text : this.#deps.encryption.decryptString(bytes);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  /** Lists the account's files, without others that lie beside them. */
  async list(directory: string): Promise<string[]> {
    try {
      const entries = await readdir(directory, { withFileTypes: true });
      return entries
        .filter((entry) => entry.isFile() && isClientAuthFileName(entry.name))
        .map(({ name }) => name);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
  }

  get #isShared(): boolean {
    return this.#deps.getChannelAuthDirectory() === this.#deps.sharedDirectory;
  }

  #locate(directory: string, fileName: string): string {
    this.assertIdentityAuthDirectory(directory);
    if (path.basename(fileName) !== fileName || /[\\/]|^\.{0,2}$/.test(fileName)) {
      throw new Error('Invalid auth filename');
    }
    return path.join(directory, fileName);
  }
}

/** Returns the name of a key's file. Characters that a file name cannot have are escaped. */
export function keyFile(type: string, id: string): string {
  const name = id.replaceAll(/[^\w.@-]/g, (character) =>
    // Ids with a colon or a slash are usual; the client's own storage writes them like this too.
    character === ':'
      ? '-'
      : character === '/'
        ? '__'
        : `%${character.codePointAt(0)!.toString(16)}`,
  );
  return `${type}-${name}.json`;
}

export function isClientAuthFileName(name: string): boolean {
  const isKey = name.endsWith('.json') && keyTypes.some((type) => name.startsWith(`${type}-`));
  // A crash can leave the temporary file of a write.
  const isTemporary = name.startsWith('.') && name.endsWith('.tmp');
  return (
    isKey || isTemporary || [CREDS_FILE, CREDS_BACKUP_FILE, REACHOUT_TIMELOCK_FILE].includes(name)
  );
}
