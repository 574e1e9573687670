import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { readTransaction, writeTransaction } from '#main/lib/data/db/database.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorPreferences, ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';
import {
  type ConnectorDocument,
  connectorNameKey,
  type IdentityConnectorSqliteRepository,
} from './connector-repository.ts';
import { assertIdentityCustomConfig, isSameServer, toCustomRecord } from './custom-config.ts';

export interface ImportedConnector {
  name: string;
  config: McpServerConfig;
  /** The one that it replaces, as the caller has last seen it. */
  expected?: Pick<ConnectorRecord, 'connectorId' | 'configRevision'>;
}

/** The connectors of every identity. Nobody reads or changes those of an identity that is not active. */
export class IdentityConnectorConfigStore {
  readonly #repository: IdentityConnectorSqliteRepository;
  readonly #changed = new Emitter<LocalIdentityScope>();
  readonly #mutations = new KeyedMutex();
  /** The last document that was read, since decrypting is slow. */
  #latest: { identityKey: string; document: ConnectorDocument } | undefined;
  #isBatching = false;
  #runtimeConnectors:
    | { scope: LocalIdentityScope; records: Map<string, ConnectorRecord> }
    | undefined;

  /** Hears whose connectors have changed. */
  readonly onChanged = this.#changed.on;

  constructor(repository: IdentityConnectorSqliteRepository) {
    this.#repository = repository;
  }

  snapshot(scope: LocalIdentityScope): Readonly<ConnectorDocument> {
    assertLocalIdentityScope(scope);
    return readTransaction(() => this.#read(scope.identityKey));
  }

  byName(scope: LocalIdentityScope, name: string): ConnectorRecord | undefined {
    return findByName(this.snapshot(scope), name);
  }

  /** The record to call a connector by; undefined when it is gone. */
  execution(scope: LocalIdentityScope, connectorId: string): ConnectorRecord | undefined {
    return this.catalog(scope).find((record) => record.connectorId === connectorId);
  }

  /** What is stored, and what exists only as long as the identity is active. */
  catalog(scope: LocalIdentityScope): ConnectorRecord[] {
    return [...this.snapshot(scope).connectors, ...this.#runtimeRecords(scope).values()];
  }

  /** For connectors that a service hands out anew each time. Without a record the name is free again. */
  setRuntimeConnector(scope: LocalIdentityScope, name: string, record?: ConnectorRecord): void {
    const records = new Map(this.#runtimeRecords(scope));
    if (record) records.set(name, record);
    else records.delete(name);
    const { connectors } = this.snapshot(scope);
    if (record && record.name !== name) throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
    assertUnique({ connectors: [...connectors, ...records.values()] });
    this.#runtimeConnectors = { scope, records };
    this.#changed.emit(scope);
  }

  preference<Key extends keyof ConnectorPreferences>(
    scope: LocalIdentityScope,
    key: Key,
  ): ConnectorPreferences[Key] {
    return this.snapshot(scope).preferences[key];
  }

  setPreference<Key extends keyof ConnectorPreferences>(
    scope: LocalIdentityScope,
    key: Key,
    value: ConnectorPreferences[Key],
  ): void {
    this.mutateSync(scope, ({ preferences }) => {
      preferences[key] = structuredClone(value);
    });
  }

  /**
   * Like `mutateSync`, for a change that has to wait in between. Others of the identity wait for it, and what
   * cannot wait fails meanwhile.
   */
  mutate<Result>(
    scope: LocalIdentityScope,
    change: (document: ConnectorDocument) => Promise<Result>,
  ): Promise<Result> {
    // The others of the group would be stored without it.
    if (this.#isBatching) throw new ConnectorError('IDENTITY_CONNECTOR_ASYNC_BATCH_DENIED');
    return this.#mutations.run(scope.identityKey, async () => {
      const document = structuredClone(this.snapshot(scope));
      const answer = await change(document);
      this.#commit(scope, (stored) => {
        Object.assign(stored, document, { revision: stored.revision });
      });
      return answer;
    });
  }

  /** Stores what `change` makes of the document, or nothing when it throws. */
  mutateSync<Result>(
    scope: LocalIdentityScope,
    change: (document: ConnectorDocument) => Result,
  ): Result {
    this.#assertIdle(scope);
    return this.#commit(scope, change);
  }

  /** Makes the changes of `work` one: all are stored, and heard of, when it is done, or none when it throws. */
  batchSync<Result>(scope: LocalIdentityScope, work: () => Result): Result {
    if (this.#isBatching) return work();
    this.#assertIdle(scope);
    const { revision } = this.snapshot(scope);
    this.#isBatching = true;
    let result: Result;
    try {
      result = writeTransaction(work);
    } finally {
      this.#isBatching = false;
    }
    if (this.snapshot(scope).revision !== revision) this.#changed.emit(scope);
    return result;
  }

  createCustom(scope: LocalIdentityScope, name: string, config: McpServerConfig): ConnectorRecord {
    assertIdentityCustomConfig(config);
    const record = toCustomRecord(name, config);
    this.mutateSync(scope, ({ connectors }) => void connectors.push(record));
    return record;
  }

  /** All of them or none. One that exists is only replaced when the caller knows it. */
  importCustom(scope: LocalIdentityScope, imports: readonly ImportedConnector[]): void {
    for (const { config } of imports) assertIdentityCustomConfig(config);
    assertUnique({ connectors: imports });
    this.mutateSync(scope, (document) => {
      for (const imported of imports) importInto(document, imported);
    });
  }

  #commit<Result>(
    scope: LocalIdentityScope,
    change: (document: ConnectorDocument) => Result,
  ): Result {
    assertLocalIdentityScope(scope);
    const { identityKey } = scope;
    const result = writeTransaction(() => {
      const before = this.#read(identityKey);
      const after = structuredClone(before);
      const answer = change(after);
      after.revision++;
      for (const record of after.connectors) raiseRevision(record, before);
      assertUnique(after);
      try {
        this.#repository.write(identityKey, before, after);
      } catch (error) {
        if (errorCode(error) !== 'SQLITE_CONSTRAINT_UNIQUE') throw error;
        // One that cannot be read now has the name.
        throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT', error);
      }
      return answer;
    });
    if (!this.#isBatching) this.#changed.emit(scope);
    return result;
  }

  #assertIdle({ identityKey }: LocalIdentityScope): void {
    if (!this.#mutations.isBusy(identityKey)) return;
    throw new ConnectorError('IDENTITY_CONNECTOR_MUTATION_BUSY');
  }

  #runtimeRecords(scope: LocalIdentityScope): ReadonlyMap<string, ConnectorRecord> {
    const known = this.#runtimeConnectors;
    return known && isSameIdentityScope(known.scope, scope) ? known.records : new Map();
  }

  #read(identityKey: string): ConnectorDocument {
    const latest = this.#latest;
    const isCurrent =
      latest?.identityKey === identityKey &&
      latest.document.revision === this.#repository.revision(identityKey);
    if (isCurrent) return latest.document;
    const document = this.#repository.read(identityKey);
    this.#latest = { identityKey, document };
    return document;
  }
}

export function findByName(
  { connectors }: Pick<ConnectorDocument, 'connectors'>,
  name: string,
): ConnectorRecord | undefined {
  const nameKey = connectorNameKey(name);
  return connectors.find((record) => connectorNameKey(record.name) === nameKey);
}

function importInto(
  document: ConnectorDocument,
  { name, config, expected }: ImportedConnector,
): void {
  const known = findByName(document, name);
  if (known && (known.source !== 'custom' || known.configBucket)) {
    throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
  }
  const isExpected =
    known?.connectorId === expected?.connectorId &&
    known?.configRevision === expected?.configRevision;
  if (!isExpected) throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
  if (!known) {
    document.connectors.push(toCustomRecord(name, config));
    return;
  }
  if (!isSameServer(known.config, config)) {
    throw new ConnectorError('IDENTITY_CONNECTOR_IMPORT_AUTH_CONTEXT_CHANGED');
  }
  const { enabled, displayName } = toCustomRecord(name, config);
  Object.assign(known, { config: structuredClone(config), enabled, displayName });
}

function raiseRevision(record: ConnectorRecord, before: ConnectorDocument): void {
  const known = before.connectors.find(({ connectorId }) => connectorId === record.connectorId);
  if (known && !isDeepStrictEqual(known.config, record.config)) {
    record.configRevision = known.configRevision + 1;
  }
}

function assertUnique({ connectors }: { connectors: readonly { name: string }[] }): void {
  const names = new Set(connectors.map(({ name }) => connectorNameKey(name)));
  if (names.size !== connectors.length) throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
}
