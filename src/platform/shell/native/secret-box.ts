import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type * as Keyring from '@napi-rs/keyring';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Secrets } from '../api.ts';

/** Accesses one password in the system keyring. Both calls throw when no keyring is available. */
export interface KeyringEntry {
  getPassword(): string | null;
  setPassword(password: string): void;
}

export function openKeyringEntry(service: string): KeyringEntry {
  // The native module is slow to load and not always needed, so it loads at first use.
  const load = createRequire(import.meta.url);
  const { Entry } = load('@napi-rs/keyring') as typeof Keyring;
  // The default store falls back to the kernel keyring, which is lost on reboot.
  return new Entry(service, 'storage key', { linux: { store: 'secret-service' } });
}

interface Deps {
  openKeyring: () => KeyringEntry;
  /** The file that holds the key when no keyring is available. */
  keyFile: string;
  /** Returns whether a keyring that has refused can be read now, without a question to the user. Never rejects. */
  isKeyringUnlocked?: () => Promise<boolean>;
  log: CategoryLogger;
}

const keyLength = 32;
const ivLength = 12;
const tagLength = 16;
const maxFurtherReadings = 5;
/** After this time, a key that the keyring no longer has is given up and replaced. */
const missingKeyTimeoutMs = 7 * 24 * 60 * 60_000;
/** The first byte of the ciphertext says where its key is stored. */
const marks = { keyring: 1, file: 2 } as const;

export class SecretBox implements Secrets {
  readonly #deps: Deps;
  #keyringKey: Buffer | null | undefined;
  #furtherReadings = 0;
  #isCheckingLock = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get strength(): 'keyring' | 'file' {
    return this.#readKeyring() ? 'keyring' : 'file';
  }

  encrypt(text: string): Uint8Array {
    const { strength } = this;
    const iv = randomBytes(ivLength);
    const cipher = createCipheriv('aes-256-gcm', this.#keyOf(strength), iv);
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([Buffer.of(marks[strength]), iv, cipher.getAuthTag(), body]);
  }

  decrypt(bytes: Uint8Array): string {
    const strength = bytes[0] === marks.keyring ? 'keyring' : 'file';
    const bodyStart = 1 + ivLength + tagLength;
    const iv = bytes.subarray(1, 1 + ivLength);
    const decipher = createDecipheriv('aes-256-gcm', this.#keyOf(strength), iv, {
      authTagLength: tagLength,
    });
    decipher.setAuthTag(bytes.subarray(1 + ivLength, bodyStart));
    return decipher.update(bytes.subarray(bodyStart), undefined, 'utf8') + decipher.final('utf8');
  }

  retryKeyring(): void {
    if (this.#keyringKey === null) this.#keyringKey = undefined;
  }

  #keyOf(strength: 'keyring' | 'file'): Buffer {
    const key = strength === 'keyring' ? this.#readKeyring() : this.#readKeyFile();
    if (key?.length === keyLength) return key;
    throw new CodedError('SECRET_KEY_UNAVAILABLE', { details: { kind: 'secrets', strength } });
  }

  #readKeyring(): Buffer | null {
    if (this.#keyringKey === null) this.#checkLock();
    if (this.#keyringKey !== undefined) return this.#keyringKey;
    try {
      const entry = this.#deps.openKeyring();
      let password = entry.getPassword();
      if (!password) {
        this.#assertNoKeyExpected();
        password = randomBytes(keyLength).toString('base64');
        entry.setPassword(password);
      }
      this.#keyringKey = Buffer.from(password, 'base64');
      this.#recordKey();
    } catch (error) {
      this.#keyringKey = null;
      this.#deps.log.warn('No keyring answers; the key for stored secrets lies in a file', {
        file: this.#deps.keyFile,
        reason: errorMessage(error),
      });
    }
    return this.#keyringKey;
  }

  /** Lets the next call read the keyring again once the user has unlocked it. */
  #checkLock(): void {
    const { isKeyringUnlocked } = this.#deps;
    if (!isKeyringUnlocked || this.#isCheckingLock) return;
    if (this.#furtherReadings === maxFurtherReadings) return;
    this.#isCheckingLock = true;
    void isKeyringUnlocked().then((isUnlocked) => {
      this.#isCheckingLock = false;
      if (!isUnlocked) return;
      this.#furtherReadings++;
      this.#keyringKey = undefined;
    });
  }

  get #keyRecord(): string {
    return `${this.#deps.keyFile}.keyring`;
  }

  /** Remembers that the keyring has a key, or else since when it is missing. */
  #recordKey(missingSince = ''): void {
    try {
      mkdirSync(path.dirname(this.#keyRecord), { recursive: true, mode: 0o700 });
      writeFileSync(this.#keyRecord, missingSince, { mode: 0o600 });
    } catch (error) {
      this.#deps.log.warn('Failed to record the key', { reason: errorMessage(error) });
    }
  }

  /**
   * A keyring can claim to have no key although it holds one, for example while its database is closed. A new key would
   * make all stored secrets unreadable.
   */
  #assertNoKeyExpected(): void {
    if (!existsSync(this.#keyRecord)) return;
    const missingSince = Number(readFileSync(this.#keyRecord, 'utf8')) || Date.now();
    if (Date.now() - missingSince > missingKeyTimeoutMs) return;
    this.#recordKey(String(missingSince));
    throw new Error('The keyring does not show its key');
  }

  #readKeyFile(): Buffer {
    const { keyFile } = this.#deps;
    try {
      return readFileSync(keyFile);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
    mkdirSync(path.dirname(keyFile), { recursive: true, mode: 0o700 });
    const temporary = `${keyFile}.${process.pid}`;
    writeFileSync(temporary, randomBytes(keyLength), { mode: 0o600 });
    try {
      // Unlike a rename, a link never replaces a key that another process has just created.
      linkSync(temporary, keyFile);
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    } finally {
      rmSync(temporary);
    }
    return readFileSync(keyFile);
  }
}
