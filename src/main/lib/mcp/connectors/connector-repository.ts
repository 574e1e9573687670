import { isDeepStrictEqual } from 'node:util';
import { and, eq } from 'drizzle-orm';
import {
  getDatabase,
  prepared,
  readTransaction,
  writeTransaction,
} from '#main/lib/data/db/database.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  connectorNameKey,
  type ConnectorPreferences,
  connectorPreferencesSchema,
  type ConnectorRecord,
} from '#shared/mcp/connector.ts';
import { connectorCredentials } from '../oauth/schema.ts';
import {
  type ConnectorDocument,
  type ConnectorStorage,
  isValidRecord,
} from './connector-document.ts';
import {
  decodeIdentityConnectorValue,
  encodeIdentityConnectorValue,
  type IdentityEncryptionProvider,
} from './connector-encryption.ts';
import { ConnectorError } from './connector-error.ts';
import { connectorHeads, connectorPreferences, connectorRecords } from './schema.ts';

interface Deps {
  encryption: IdentityEncryptionProvider;
  log: CategoryLogger;
}

export type ConnectorHead = typeof connectorHeads.$inferSelect;
type PreferenceKey = keyof ConnectorPreferences;

const storageVersion = 1;
const preferenceKeys = connectorPreferencesSchema.keyof().options;

/** Stores each identity's connectors and preferences as encrypted rows of the main database. */
export class IdentityConnectorSqliteRepository implements ConnectorStorage {
  readonly #deps: Deps;
  /** The document that was read last, because decrypting every row is slow. */
  #cached: ConnectorDocument | undefined;
  /** Each reads a value that it lacks, and throws until the user has unlocked the keyring. */
  #unread: (() => unknown)[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  initialize(identityKey: string): void {
    if (this.head(identityKey)) return;
    const head = { identityKey, revision: 0, storageVersion };
    getDatabase().insert(connectorHeads).values(head).onConflictDoNothing().run();
  }

  head(identityKey: string): ConnectorHead | undefined {
    return prepared<ConnectorHead>(
      `SELECT identity_key AS identityKey, revision, source_digest AS sourceDigest, storage_version AS storageVersion
       FROM identity_connector_heads WHERE identity_key = $identityKey`,
    ).get({ identityKey });
  }

  /** Rows that cannot be read, for example because the keyring is locked, are left out but stay stored. */
  load(identityKey: string): ConnectorDocument | undefined {
    // Each tool call reads the document several times, and a transaction takes longer than this query.
    if (this.#unread.length === 0 && this.#isCached(this.head(identityKey))) return this.#cached;
    return readTransaction(() => {
      const head = this.head(identityKey);
      if (!head) return undefined;
      if (head.storageVersion !== storageVersion) {
        throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_STORE');
      }
      const { revision } = head;
      if (!this.#isCached(head) || this.#unread.some(succeeds)) {
        this.#unread = [];
        const connectors = this.#readRecords(identityKey);
        const preferences = this.#readPreferences(identityKey);
        this.#cached = { schemaVersion: 1, identityKey, revision, connectors, ...preferences };
      }
      return this.#cached!;
    });
  }

  commit(before: ConnectorDocument, after: ConnectorDocument): void {
    const { identityKey, revision } = after;
    const { removedIds, records, preferences } = this.#prepare(before, after);
    const isImageStale = removedIds.length > 0 || records.length > 0;
    try {
      writeTransaction(() => {
        const database = getDatabase();
        for (const id of removedIds) {
          database.delete(connectorRecords).where(isRecordRow(identityKey, id)).run();
          deleteCredential(identityKey, id);
        }
        for (const { connectorId, row, encryptedDefinition } of records) {
          const known = isRecordRow(identityKey, connectorId);
          if (!encryptedDefinition) {
            database.update(connectorRecords).set(row).where(known).run();
            continue;
          }
          database.delete(connectorRecords).where(known).run();
          const values = { identityKey, connectorId, encryptedDefinition, ...row };
          database.insert(connectorRecords).values(values).run();
        }
        for (const { key, encryptedValue } of preferences) {
          writePreferenceRow(identityKey, key, encryptedValue);
        }
        updateHead(identityKey, { revision, ...(isImageStale && { sourceDigest: null }) });
      });
    } catch (error) {
      if (errorCode(error) !== 'SQLITE_CONSTRAINT_UNIQUE') throw error;
      // A connector that cannot be read at the moment holds the name.
      throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT', error);
    }
  }

  commitPreference(identityKey: string, key: PreferenceKey, value: unknown): boolean {
    return writeTransaction(() => {
      const stored = this.load(identityKey);
      if (!stored) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_INITIALIZED');
      const isReadable = !stored.unreadablePreferences?.includes(key);
      if (isReadable && isDeepStrictEqual(stored.preferences[key], value)) return false;
      writePreferenceRow(identityKey, key, this.#encodePreference(identityKey, key, value));
      updateHead(identityKey, { revision: stored.revision + 1 });
      return true;
    });
  }

  /** Records the published generation. Returns false if the connectors have changed since `revision`. */
  setSourceDigest(identityKey: string, revision: number, sourceDigest: string): boolean {
    const isUnchanged = and(isHeadOf(identityKey), eq(connectorHeads.revision, revision));
    const update = getDatabase().update(connectorHeads).set({ sourceDigest }).where(isUnchanged);
    return update.run().changes > 0;
  }

  #isCached(head: ConnectorHead | undefined): boolean {
    return (
      head?.storageVersion === storageVersion &&
      head.identityKey === this.#cached?.identityKey &&
      head.revision === this.#cached.revision
    );
  }

  /** Returns the rows that differ. Unchanged definitions and preferences are not encrypted again. */
  #prepare(before: ConnectorDocument, after: ConnectorDocument) {
    const { identityKey } = after;
    const keptIds = new Set(after.connectors.map(({ connectorId }) => connectorId));
    const knownIds = before.connectors.map(({ connectorId }) => connectorId);
    const records = after.connectors.flatMap((record, position) => {
      const { connectorId, name, enabled, configRevision } = record;
      const knownPosition = knownIds.indexOf(connectorId);
      const known = before.connectors[knownPosition];
      if (knownPosition === position && isDeepStrictEqual(known, record)) return [];
      const definition = toDefinition(record);
      const encryptedDefinition =
        known && isDeepStrictEqual(toDefinition(known), definition)
          ? undefined
          : this.#encode(identityKey, `record:${connectorId}`, definition);
      const row = { nameKey: connectorNameKey(name), enabled, configRevision, position };
      return [{ connectorId, row, encryptedDefinition }];
    });
    const preferences = preferenceKeys
      .filter((key) => !isDeepStrictEqual(before.preferences[key], after.preferences[key]))
      .map((key) => ({
        key,
        encryptedValue: this.#encodePreference(identityKey, key, after.preferences[key]),
      }));
    return { removedIds: knownIds.filter((id) => !keptIds.has(id)), records, preferences };
  }

  #readRecords(identityKey: string): ConnectorRecord[] {
    const rows = getDatabase()
      .select()
      .from(connectorRecords)
      .where(eq(connectorRecords.identityKey, identityKey))
      .orderBy(connectorRecords.position)
      .all();
    return rows.flatMap(({ connectorId, enabled, configRevision, encryptedDefinition }) => {
      const definition = this.#decode(identityKey, `record:${connectorId}`, encryptedDefinition);
      if (!isRecord(definition)) return [];
      const record = { ...definition, enabled, configRevision };
      if (isValidRecord(record)) return [record];
      this.#deps.log.warn('Failed to validate a stored connector', { connectorId });
      return [];
    });
  }

  #readPreferences(
    identityKey: string,
  ): Pick<ConnectorDocument, 'preferences' | 'unreadablePreferences'> {
    const entries = getDatabase()
      .select()
      .from(connectorPreferences)
      .where(eq(connectorPreferences.identityKey, identityKey))
      .all()
      .map(({ key, encryptedValue }) => {
        const value = this.#decode(identityKey, `preference:${key}`, encryptedValue);
        const isValid = connectorPreferencesSchema.safeParse({ [key]: value }).success;
        return [key, isValid ? value : undefined] as const;
      });
    const unreadable = entries.filter(([, value]) => value === undefined).map(([key]) => key);
    return {
      preferences: connectorPreferencesSchema.parse(Object.fromEntries(entries)),
      ...(unreadable.length > 0 && { unreadablePreferences: unreadable }),
    };
  }

  #encodePreference(identityKey: string, key: string, value: unknown): Buffer | undefined {
    return value === undefined ? undefined : this.#encode(identityKey, `preference:${key}`, value);
  }

  #encode(identityKey: string, key: string, value: unknown): Buffer {
    return encodeIdentityConnectorValue(this.#deps.encryption, { identityKey, key }, value);
  }

  #decode(identityKey: string, key: string, bytes: Buffer): unknown {
    const { encryption } = this.#deps;
    const read = () => decodeIdentityConnectorValue(encryption, { identityKey, key }, bytes);
    try {
      return read();
    } catch (error) {
      this.#unread.push(read);
      const fields = { key, error: errorMessage(error) };
      this.#deps.log.warn('Failed to decode a stored connector value', fields);
      return undefined;
    }
  }
}

function succeeds(work: () => unknown): boolean {
  try {
    work();
    return true;
  } catch {
    return false;
  }
}

/** Returns the fields that have no column of their own. */
function toDefinition(record: ConnectorRecord): object {
  const { enabled: _enabled, configRevision: _configRevision, ...definition } = record;
  return definition;
}

/** Without a value, the row is deleted. */
function writePreferenceRow(identityKey: string, key: string, encryptedValue?: Buffer): void {
  const database = getDatabase();
  const isOwn = eq(connectorPreferences.identityKey, identityKey);
  database
    .delete(connectorPreferences)
    .where(and(isOwn, eq(connectorPreferences.key, key)))
    .run();
  if (!encryptedValue) return;
  database.insert(connectorPreferences).values({ identityKey, key, encryptedValue }).run();
}

function updateHead(identityKey: string, values: Partial<ConnectorHead>): void {
  getDatabase().update(connectorHeads).set(values).where(isHeadOf(identityKey)).run();
}

function isHeadOf(identityKey: string) {
  return eq(connectorHeads.identityKey, identityKey);
}

/** Deletes the authorisation of a connector. */
export function deleteCredential(identityKey: string, connectorId: string): void {
  const isOwn = eq(connectorCredentials.identityKey, identityKey);
  const condition = and(isOwn, eq(connectorCredentials.connectorId, connectorId));
  getDatabase().delete(connectorCredentials).where(condition).run();
}

function isRecordRow(identityKey: string, connectorId: string) {
  const isOwn = eq(connectorRecords.identityKey, identityKey);
  return and(isOwn, eq(connectorRecords.connectorId, connectorId));
}
