import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  Credentials,
  SignalKeyStore,
  WhatsAppAuthState,
  WhatsAppLibrary,
} from '../library/whatsapp-library.ts';
import { CREDS_BACKUP_FILE, CREDS_FILE, keyFile, type WhatsAppAuthFiles } from './auth-files.ts';

export type LinkState = 'not-linked' | 'linked' | 'unstable';

/** Runs work as the identity that the account belongs to. Fails if the channel or the login has ended. */
export type RunAsOwner = <Result>(work: () => Promise<Result> | Result) => Promise<Result>;

type RecordConverter = Pick<
  WhatsAppLibrary,
  'BufferJSON' | 'createAppStateSyncKey' | 'initAuthCreds'
>;

const defaultQueueTimeoutMs = 5000;
const runHere: RunAsOwner = async (work) => work();

/** Keeps the credentials and keys of linked accounts. */
export class WhatsAppAuth {
  readonly files: WhatsAppAuthFiles;
  readonly #log: CategoryLogger;
  readonly #queueTimeoutMs: number;
  readonly #saves = new KeyedMutex();

  constructor(deps: { files: WhatsAppAuthFiles; log: CategoryLogger; queueTimeoutMs?: number }) {
    this.files = deps.files;
    this.#log = deps.log;
    this.#queueTimeoutMs = deps.queueTimeoutMs ?? defaultQueueTimeoutMs;
  }

  /** Returns the state for a socket. `run` is also called for each later access to the keys. */
  useIdentityWhatsAppAuthState(
    directory: string,
    library: RecordConverter,
    run: RunAsOwner = runHere,
  ): Promise<WhatsAppAuthState> {
    return run(async () => {
      this.files.assertIdentityAuthDirectory(directory);
      // The previous socket's last change can still be on its way to the disk.
      await this.waitForCredsSaveQueueWithTimeout(directory);
      const text = await this.files.readIdentityAuthFile(directory, CREDS_FILE);
      const creds =
        text === undefined
          ? library.initAuthCreds()
          : (JSON.parse(text, library.BufferJSON.reviver) as Credentials);
      return { creds, keys: this.#openKeys(directory, library, run) };
    });
  }

  /** Returns the state as it is on disk, for a change beside the running socket. */
  loadWhatsAppAuthState(
    directory: string,
    library: RecordConverter,
    run?: RunAsOwner,
  ): Promise<WhatsAppAuthState> {
    return this.useIdentityWhatsAppAuthState(directory, library, run);
  }

  /** Writes the credentials after the earlier writes for the same account. */
  saveCreds(
    directory: string,
    creds: Credentials,
    { BufferJSON }: Pick<WhatsAppLibrary, 'BufferJSON'>,
    run: RunAsOwner = runHere,
  ): Promise<void> {
    return this.#saves.run(directory, () =>
      run(() => {
        const text = JSON.stringify(creds, BufferJSON.replacer);
        return this.files.writeIdentityAuthFile(directory, CREDS_FILE, text);
      }),
    );
  }

  /** Waits for the writes of the credentials that are under way. */
  async waitForCredsSaveQueueWithTimeout(directory: string): Promise<'done' | 'timed_out'> {
    try {
      await withDeadline(this.#queueTimeoutMs, () => this.#saves.run(directory, () => {}));
      return 'done';
    } catch (error) {
      if (error instanceof DeadlineError) return 'timed_out';
      throw error;
    }
  }

  /** Returns whether an account is linked. "unstable" means that its credentials are damaged or incomplete. */
  async readAuthState(directory: string): Promise<LinkState> {
    this.files.assertIdentityAuthDirectory(directory);
    try {
      const text = await this.files.readIdentityAuthFile(directory, CREDS_FILE);
      if (text === undefined) return 'not-linked';
      return (JSON.parse(text) as Credentials).me?.id ? 'linked' : 'unstable';
    } catch {
      return 'unstable';
    }
  }

  /** Throws if the credentials cannot be read, and keeps the earlier copy. */
  async backupCreds(directory: string): Promise<void> {
    await this.waitForCredsSaveQueueWithTimeout(directory);
    const text = await this.files.readIdentityAuthFile(directory, CREDS_FILE);
    if (text === undefined) return;
    JSON.parse(text);
    await this.files.writeIdentityAuthFile(directory, CREDS_BACKUP_FILE, text);
  }

  /** Replaces damaged credentials by their last copy. Returns whether it did. */
  async restoreCredsFromBackup(directory: string): Promise<boolean> {
    this.files.assertIdentityAuthDirectory(directory);
    if (await this.#hasReadableCreds(directory)) return false;
    const text = await this.files.readIdentityAuthFile(directory, CREDS_BACKUP_FILE);
    if (text === undefined) return false;
    JSON.parse(text);
    await this.files.writeIdentityAuthFile(directory, CREDS_FILE, text);
    return true;
  }

  /** Deletes the account's files. Throws, and deletes nothing, while its credentials are still being written. */
  async clearAuthData(directory: string, run: RunAsOwner = runHere): Promise<void> {
    await run(() => this.files.assertIdentityAuthDirectory(directory));
    const queue = await this.waitForCredsSaveQueueWithTimeout(directory);
    await run(() => this.files.assertIdentityAuthDirectory(directory));
    if (queue === 'timed_out') throw new CodedError('IDENTITY_CREDENTIAL_CLOSE_INCOMPLETE');
    await run(async () => {
      const names = await this.files.list(directory);
      const remove = (name: string): Promise<void> =>
        this.files.writeIdentityAuthFile(directory, name, undefined);
      await Promise.all(names.map(remove));
    });
    this.#log.info('Auth data cleared');
  }

  async #hasReadableCreds(directory: string): Promise<boolean> {
    try {
      const text = await this.files.readIdentityAuthFile(directory, CREDS_FILE);
      if (text === undefined) return false;
      JSON.parse(text);
      return true;
    } catch {
      return false;
    }
  }

  #openKeys(
    directory: string,
    { BufferJSON, createAppStateSyncKey }: RecordConverter,
    run: RunAsOwner,
  ): SignalKeyStore {
    const read = async (type: string, id: string): Promise<unknown> => {
      const text = await this.files.readIdentityAuthFile(directory, keyFile(type, id));
      const value: unknown = text === undefined ? undefined : JSON.parse(text, BufferJSON.reviver);
      return value && type === 'app-state-sync-key' ? createAppStateSyncKey(value) : value;
    };
    const write = (type: string, id: string, value: unknown): Promise<void> => {
      const text =
        value === null || value === undefined
          ? undefined
          : JSON.stringify(value, BufferJSON.replacer);
      return this.files.writeIdentityAuthFile(directory, keyFile(type, id), text);
    };
    return {
      get: (type, ids) =>
        run(async () => {
          const values = await Promise.all(
            ids.map(async (id) => [id, await read(type, id)] as const),
          );
          return Object.fromEntries(values.filter(([, value]) => value !== undefined));
        }),
      set: (data) =>
        run(async () => {
          const writes = Object.entries(data).flatMap(([type, values]) =>
            Object.entries(values).map(([id, value]) => write(type, id, value)),
          );
          await Promise.all(writes);
        }),
    };
  }
}
