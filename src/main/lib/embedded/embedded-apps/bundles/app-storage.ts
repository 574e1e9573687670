import { readFileSync } from 'node:fs';
import path from 'node:path';
import {
  assertLocalIdentityScope,
  captureDataOwner,
  captureLocalIdentityScope,
} from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { replaceFileSync } from '#platform/system/replace-file.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** What one identity can store for an application. The native part gets everything in one message. */
const maxBucketBytes = 3 * 1024 * 1024;

export type StoreChange<Value> =
  | { operation: 'set'; key: string; value: Value }
  | { operation: 'remove'; key: string }
  | { operation: 'clear' };

/** Keeps small values of an application, apart for each identity. Every call reads and writes the file. */
export interface AppStore<Value> {
  /** Returns null if the key has no value. */
  get: (key: string) => Value | null;
  /** Throws "APP_STORAGE_FULL" if the application would keep more than 3 MB. */
  set: (key: string, value: Value) => void;
  remove: (key: string) => void;
  /** Removes everything that the current identity has stored. */
  clear: () => void;
  /** Returns the current identity's values by key. */
  entries: () => Record<string, Value>;
  /** Fires when another store has changed the current identity's values. */
  onChangedElsewhere: (listener: (change: StoreChange<Value>) => void) => Dispose;
}

/** Connects the stores over one file, because an application's pages and its native part have their own. */
const changes = new Emitter<{
  file: string;
  bucket: string;
  source: object;
  change: StoreChange<unknown>;
}>();

type Buckets = Record<string, Record<string, unknown>>;

/** Returns the directory in which embedded applications keep the identity's data. */
export function embeddedAppsDirectory(): string {
  return pathManager.getSdkResourceDir('embedded-apps', captureDataOwner()?.identityKey);
}

export function createEmbeddedAppStorage(
  storageId: string,
  findDirectory = embeddedAppsDirectory,
): AppStore<unknown> {
  return createStore(() => path.join(findDirectory(), 'storage'), storageId, {
    read: (value) => value,
    write: (_key, value) => value,
  });
}

/** Returns a store that fails with "IDENTITY_SCOPE_STALE" once another identity has signed in. */
export function createIdentityBridgeStorage(
  appId: string,
  findDirectory = embeddedAppsDirectory,
): AppStore<unknown> {
  const owner = captureDataOwner();
  if (!owner) return createEmbeddedAppStorage(appId, findDirectory);
  const digests = [owner.identityKey, appId].map((part) => sha256Hex(part).slice(0, 32));
  return guard(
    createEmbeddedAppStorage(`identity-bridge/${digests.join('/')}`, findDirectory),
    () => assertLocalIdentityScope(owner),
  );
}

/** Returns a store whose file holds only encrypted values. One that cannot be decrypted reads as null. */
export function createEmbeddedAppSecrets(
  appId: string,
  getSecrets: () => Secrets = () => getShell().secrets,
  findDirectory = embeddedAppsDirectory,
): AppStore<string> {
  return createStore<string>(() => path.join(findDirectory(), 'secrets'), appId, {
    read(value, key) {
      if (typeof value !== 'string') return null;
      try {
        const sealed = parseJson(getSecrets().decrypt(Buffer.from(value, 'base64')));
        // A value that was copied from another place in the file, or from another application's, is worth nothing.
        const isOwn = isRecord(sealed) && sealed.appId === appId && sealed.key === key;
        return isOwn ? String(sealed.text) : null;
      } catch {
        return null;
      }
    },
    write: (key, text) =>
      Buffer.from(getSecrets().encrypt(JSON.stringify({ appId, key, text }))).toString('base64'),
  });
}

function createStore<Value>(
  findFolder: () => string,
  id: string,
  codec: {
    read: (stored: unknown, key: string) => Value | null;
    write: (key: string, value: Value) => unknown;
  },
): AppStore<Value> {
  const locate = (): { file: string; bucket: string } => ({
    file: path.join(findFolder(), `${sha256Hex(id).slice(0, 32)}.json`),
    // The identity tells the personal account of a user from that in an organisation.
    bucket: sha256Hex(captureLocalIdentityScope().identityKey).slice(0, 32),
  });
  const readBucket = (): Record<string, unknown> => {
    const { file, bucket } = locate();
    return readAccounts(file)[bucket] ?? {};
  };
  const read = (values: Record<string, unknown>, key: string): Value | null =>
    Object.hasOwn(values, key) ? codec.read(values[key] ?? null, key) : null;
  const source = {};
  const change = (
    edit: (values: Map<string, unknown>) => boolean,
    described: StoreChange<Value>,
  ): void => {
    const { file, bucket } = locate();
    const accounts = readAccounts(file);
    // Unlike a record, a map takes "__proto__" for an ordinary key.
    const values = new Map(Object.entries(accounts[bucket] ?? {}));
    if (!edit(values)) return;
    const { [bucket]: _former, ...others } = accounts;
    const own = values.size > 0 && { [bucket]: Object.fromEntries(values) };
    const grows = described.operation === 'set';
    if (grows && Buffer.byteLength(JSON.stringify(own)) > maxBucketBytes) {
      throw new CodedError('APP_STORAGE_FULL');
    }
    replaceFileSync(file, JSON.stringify({ accounts: { ...others, ...own } }));
    changes.emit({ file, bucket, source, change: described });
  };
  return {
    get: (key) => read(readBucket(), key),
    set(key, value) {
      const stored = codec.write(key, value);
      change((values) => Boolean(values.set(key, stored)), { operation: 'set', key, value });
    },
    remove: (key) => change((values) => values.delete(key), { operation: 'remove', key }),
    clear: () =>
      change(
        (values) => {
          const hadValues = values.size > 0;
          values.clear();
          return hadValues;
        },
        { operation: 'clear' },
      ),
    onChangedElsewhere: (listener) => {
      const { file, bucket } = locate();
      return changes.on((event) => {
        if (event.file !== file || event.bucket !== bucket || event.source === source) return;
        listener(event.change as StoreChange<Value>);
      });
    },
    entries() {
      const values = readBucket();
      const known = Object.keys(values).map((key) => [key, read(values, key)] as const);
      return Object.fromEntries(known.filter(([, value]) => value !== null)) as Record<
        string,
        Value
      >;
    },
  };
}

/** Throws if the file is damaged, so that no write replaces what may still be recovered. */
function readAccounts(file: string): Buckets {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return {};
    throw error;
  }
  const content = parseJson(text);
  if (isRecord(content) && isRecord(content.accounts)) return content.accounts as Buckets;
  throw new Error('The stored data of the application is damaged');
}

function guard<Value>(store: AppStore<Value>, assertCurrent: () => void): AppStore<Value> {
  const guarded = Object.entries(store).map(([name, method]) => [
    name,
    (...args: unknown[]): unknown => {
      assertCurrent();
      return (method as (...input: unknown[]) => unknown)(...args);
    },
  ]);
  return Object.fromEntries(guarded) as AppStore<Value>;
}
