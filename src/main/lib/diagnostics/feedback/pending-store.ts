import { randomUUID } from 'node:crypto';
import { open, readFile, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { IdentityEncryptionProvider } from '#main/auth/credential/identity-safe-storage.ts';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ensurePrivateFeedbackDirectory } from './attachment-files.ts';
import { type StoredFeedback, storedFeedbackSchema } from './types.ts';

const maxRemovedIds = 500;

const stateSchema = z.object({
  version: z.literal(1),
  records: z.array(z.unknown()),
  removedRequestIds: z.array(z.string()).default([]),
});

interface StoreState {
  records: StoredFeedback[];
  /** Keeps what was removed from coming back with an older file. */
  removedRequestIds: string[];
}

interface StoredState extends StoreState {
  encryptedReadable: boolean;
}

interface StoreOptions {
  userDataPath: string;
  safeStorage: IdentityEncryptionProvider;
  /** Releases always write the plain file with the ids of removed records. */
  isRelease: boolean;
  log: Pick<CategoryLogger, 'warn'>;
}

/**
 * Stores the records of all submitted feedback in one file, which the operating system's protected storage encrypts. They
 * are written as text only while there is no encryption, and encrypted as soon as it is back.
 */
export class FeedbackPendingStore {
  readonly #options: StoreOptions;
  readonly #directory: string;
  readonly #encryptedFile: string;
  readonly #plainFile: string;
  readonly #mutations = new KeyedMutex();

  constructor(options: StoreOptions) {
    this.#options = options;
    this.#directory = path.join(options.userDataPath, 'feedback-deliveries');
    this.#encryptedFile = path.join(this.#directory, 'deliveries.enc');
    this.#plainFile = path.join(this.#directory, 'deliveries.json');
  }

  async load(): Promise<StoredFeedback[]> {
    return (await this.loadState()).records;
  }

  /** Returns the records, and whether others are hidden because there is no encryption now. */
  loadState(): Promise<StoredState> {
    return this.enqueueMutation(() => this.readRecords());
  }

  /** Adds the record, or replaces the one with its request id. */
  save(record: StoredFeedback): Promise<void> {
    return this.enqueueMutation(async () => {
      const sanitized = storedFeedbackSchema.parse(record);
      const { requestId } = sanitized;
      const { records, removedRequestIds, ...state } = await this.readRecords();
      const index = records.findIndex((other) => other.requestId === requestId);
      await this.writeRecords({
        ...state,
        records: index < 0 ? [...records, sanitized] : records.with(index, sanitized),
        removedRequestIds: removedRequestIds.filter((id) => id !== requestId),
      });
    });
  }

  remove(requestIds: readonly string[]): Promise<void> {
    return this.enqueueMutation(async () => {
      const { records, removedRequestIds, ...state } = await this.readRecords();
      await this.writeRecords({
        ...state,
        records: records.filter(({ requestId }) => !requestIds.includes(requestId)),
        removedRequestIds: [...new Set([...removedRequestIds, ...requestIds])].slice(
          -maxRemovedIds,
        ),
      });
    });
  }

  enqueueMutation<Value>(work: () => Promise<Value>): Promise<Value> {
    return this.#mutations.run(this.#directory, work);
  }

  /** Reads both files. The plain one holds what changed while there was no encryption. */
  async readRecords(): Promise<StoredState> {
    const plain = await readIfPresent(this.#plainFile);
    const fallback = plain && parseState(plain.toString());
    // A damaged file is set aside for whoever repairs it, and does not stop later feedback.
    if (plain && !fallback) await this.#setAside(this.#plainFile);
    const encrypted = await this.#readEncrypted();
    const removedRequestIds = [
      ...new Set([...(encrypted?.removedRequestIds ?? []), ...(fallback?.removedRequestIds ?? [])]),
    ];
    const merged = new Map(encrypted?.records.map((record) => [record.requestId, record]));
    for (const id of fallback?.removedRequestIds ?? []) merged.delete(id);
    // A crash can leave the plain file behind although its content was encrypted, and changed or removed since.
    for (const record of fallback?.records ?? []) {
      const { requestId } = record;
      if (encrypted?.removedRequestIds.includes(requestId)) continue;
      const known = merged.get(requestId);
      if (!known || timeOf(record) >= timeOf(known)) merged.set(requestId, record);
    }
    return {
      records: [...merged.values()],
      removedRequestIds: removedRequestIds.filter((id) => !merged.has(id)),
      encryptedReadable: encrypted !== undefined,
    };
  }

  async writeRecords({
    records,
    removedRequestIds,
    encryptedReadable,
  }: StoredState): Promise<void> {
    const state = { version: 1, records, removedRequestIds };
    // An encrypted file that could not be read must not be replaced.
    const encrypted = encryptedReadable ? this.#encrypt(JSON.stringify(state)) : undefined;
    if (encrypted) {
      await this.atomicWrite(this.#encryptedFile, encrypted);
      await rm(this.#plainFile, { force: true });
      return;
    }
    this.#options.log.warn('Stored feedback without encryption, which is not available');
    const isBareList = !this.#options.isRelease && removedRequestIds.length === 0;
    await this.atomicWrite(this.#plainFile, JSON.stringify(isBareList ? records : state));
  }

  /** Replaces the file. After a crash it holds either the old or the new content. */
  async atomicWrite(file: string, data: string | Uint8Array): Promise<void> {
    await ensurePrivateFeedbackDirectory(this.#directory);
    const temporary = `${file}.${process.pid}.${randomUUID()}.tmp`;
    try {
      const handle = await open(temporary, 'wx', 0o600);
      try {
        await handle.writeFile(data);
        await handle.sync();
      } finally {
        await handle.close();
      }
      await renameWithRetry(temporary, file);
    } finally {
      await rm(temporary, { force: true });
    }
    await syncDirectory(this.#directory);
  }

  /** Returns undefined while the file cannot be decrypted. One that never will be is set aside. */
  async #readEncrypted(): Promise<StoreState | undefined> {
    const { safeStorage, log } = this.#options;
    const none = { records: [], removedRequestIds: [] };
    const bytes = await readIfPresent(this.#encryptedFile);
    if (!bytes) return none;
    // A locked keyring is opened later, and its file must stay in place until then.
    if (!safeStorage.isEncryptionAvailable()) return undefined;
    let state: StoreState | undefined;
    try {
      state = parseState(safeStorage.decryptString(bytes));
    } catch {
      // It was encrypted with another key, or is damaged.
    }
    if (state) return state;
    log.warn('Set aside unreadable feedback records');
    await this.#setAside(this.#encryptedFile);
    return none;
  }

  #encrypt(text: string): Uint8Array | undefined {
    const { safeStorage } = this.#options;
    try {
      return safeStorage.isEncryptionAvailable() ? safeStorage.encryptString(text) : undefined;
    } catch {
      return undefined;
    }
  }

  async #setAside(file: string): Promise<void> {
    await rename(file, `${file}.${Date.now()}.unreadable`);
  }
}

function timeOf(record: StoredFeedback): string {
  return record.version === 2 ? record.updatedAt : record.createdAt;
}

function parseState(text: string): StoreState | undefined {
  const value = parseJson(text);
  const parsed = stateSchema.safeParse(
    Array.isArray(value) ? { version: 1, records: value } : value,
  );
  if (!parsed.success) return undefined;
  // One record that is damaged does not take the others with it.
  const records = parsed.data.records.flatMap((record) => {
    const { data } = storedFeedbackSchema.safeParse(record);
    return data ? [data] : [];
  });
  return { records, removedRequestIds: parsed.data.removedRequestIds };
}

async function readIfPresent(file: string): Promise<Buffer | undefined> {
  try {
    return await readFile(file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
