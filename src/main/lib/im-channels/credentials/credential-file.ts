import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import type { IdentityEncryptionProvider } from '#main/auth/credential/identity-safe-storage.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface CredentialFileOptions {
  /** Where the encrypted secret is. */
  file: string;
  /** Where earlier versions left the secret as text. */
  plainTextFile: string;
  encryption: IdentityEncryptionProvider;
  /** False if each identity has files of its own. The text of an earlier version then belongs to none of them yet. */
  ownsPlainText: boolean;
  messages: { empty: string; saved: string; loadFailed: string };
  /** Added to the log entries. */
  details?: object;
  log: CategoryLogger;
}

/** Keeps one secret in a file of its own, encrypted by the operating system. */
export class CredentialFile {
  readonly #options: CredentialFileOptions;

  constructor(options: CredentialFileOptions) {
    this.#options = options;
  }

  /** Returns undefined if there is no secret or it cannot be read. */
  async load(): Promise<string | undefined> {
    const { ownsPlainText, messages, details, log } = this.#options;
    try {
      return (await this.#decrypt()) ?? (ownsPlainText ? await this.adopt() : undefined);
    } catch (error) {
      log.error(messages.loadFailed, { ...details, error: errorMessage(error) });
      return undefined;
    }
  }

  /** Throws if the secret is empty or cannot be encrypted. It is never written as text. */
  async save(secret: string): Promise<void> {
    await this.#encrypt(secret);
    // Otherwise the text can be another identity's.
    if (this.#options.ownsPlainText) await this.#removePlainText();
  }

  async delete(): Promise<void> {
    await rm(this.#options.file, { force: true });
    if (this.#options.ownsPlainText) await rm(this.#options.plainTextFile, { force: true });
  }

  /**
   * Takes over the secret that an earlier version left as text: encrypts it, unless there is a newer one, and deletes
   * the text. While identities are isolated, only the one that takes over the installation's data may call this.
   */
  async adopt(): Promise<string | undefined> {
    const secret = (await readIfPresent(this.#options.plainTextFile))?.toString().trim();
    // Without encryption, the text has to stay until there is some.
    if (!secret || !this.#options.encryption.isEncryptionAvailable()) return secret || undefined;
    const newer = await this.#decrypt();
    if (!newer) await this.#encrypt(secret);
    await this.#removePlainText();
    return newer ?? secret;
  }

  async #encrypt(secret: string): Promise<void> {
    const { file, encryption, messages, details, log } = this.#options;
    if (!secret) throw new CodedError('CHANNEL_CREDENTIAL_EMPTY', { message: messages.empty });
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    if (!encryption.isEncryptionAvailable()) {
      const message = 'safeStorage not available in production';
      throw new CodedError('CHANNEL_CREDENTIAL_ENCRYPTION_UNAVAILABLE', { message });
    }
    await writeFileAtomic(file, encryption.encryptString(secret));
    log.info(messages.saved, details);
  }

  async #decrypt(): Promise<string | undefined> {
    const { file, encryption } = this.#options;
    const bytes = await readIfPresent(file);
    if (!bytes || !encryption.isEncryptionAvailable()) return undefined;
    return encryption.decryptString(bytes) || undefined;
  }

  async #removePlainText(): Promise<void> {
    const { plainTextFile, details, log } = this.#options;
    try {
      await rm(plainTextFile, { force: true });
    } catch (error) {
      const message = 'Failed to remove legacy plaintext credential file';
      log.warn(message, { ...details, error: errorMessage(error) });
    }
  }
}

async function readIfPresent(file: string): Promise<Buffer | undefined> {
  try {
    return await readFile(file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
