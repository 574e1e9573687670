import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorPreferences, ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import {
  advanceRevisions,
  type ConnectorDocument,
  type ConnectorStorage,
  createEmptyDocument,
  findByName,
  validateDocument,
  validatePreferences,
} from './connector-document.ts';
import { ConnectorError } from './connector-error.ts';
import { assertIdentityCustomConfig, createConnectorRecord } from './custom-config.ts';

interface Deps {
  storage: ConnectorStorage;
  log: CategoryLogger;
}

type Scope = LocalIdentityScope;

/** Owns the connector configuration. Every operation requires its scope to be active, and reads return copies. */
export class IdentityConnectorConfigStore {
  readonly #deps: Deps;
  readonly #changed = new Emitter<Scope>();
  readonly #mutations = new KeyedMutex();
  /** The working copy of each identity's open batch. */
  readonly #batches = new Map<string, ConnectorDocument>();
  readonly #validated = new WeakSet<ConnectorDocument>();
  #runtimeConnectors: { scope: Scope; records: Map<string, ConnectorRecord> } | undefined;

  /** Fires with the identity's scope after each committed change. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Prepares the identity's storage. Calling it again does nothing. */
  initialize(scope: Scope): void {
    assertLocalIdentityScope(scope);
    this.#deps.storage.initialize(scope.identityKey);
  }

  snapshot(scope: Scope): ConnectorDocument {
    return structuredClone(this.#read(scope));
  }

  list(scope: Scope): ConnectorRecord[] {
    return this.snapshot(scope).connectors;
  }

  byName(scope: Scope, name: string): ConnectorRecord | undefined {
    return structuredClone(findByName(this.#read(scope), name));
  }

  /** Returns the stored or runtime record that a call is checked against, or undefined if it is gone. */
  execution(scope: Scope, connectorId: string): ConnectorRecord | undefined {
    return this.catalog(scope).connectors.find((record) => record.connectorId === connectorId);
  }

  /** Returns the stored and the runtime connectors. Unreadable storage gives the empty document. */
  catalog(scope: Scope): ConnectorDocument {
    try {
      return this.#withRuntimeRecords(this.snapshot(scope), this.#runtimeRecords(scope));
    } catch (error) {
      if (error instanceof LocalIdentityError) throw error;
      const message = 'Connector configuration unavailable; using empty runtime configuration';
      this.#deps.log.warn(message, { error: errorMessage(error) });
      return createEmptyDocument(scope.identityKey);
    }
  }

  getRuntimeConnector(scope: Scope, name: string): ConnectorRecord | undefined {
    assertLocalIdentityScope(scope);
    return structuredClone(this.#runtimeRecords(scope).get(name));
  }

  /** Sets a connector that exists only in memory and only for this scope. Without a record it is removed. */
  setRuntimeConnector(scope: Scope, name: string, record?: ConnectorRecord): void {
    if (record && record.name !== name) throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
    const records = new Map(this.#runtimeRecords(scope));
    if (record) records.set(name, structuredClone(record));
    else records.delete(name);
    this.#withRuntimeRecords(this.#read(scope), records);
    this.#runtimeConnectors = { scope, records };
    this.#changed.emit(scope);
  }

  /** Throws if the stored value cannot be read, because the default might undo what the user has chosen. */
  preference<Key extends keyof ConnectorPreferences>(
    scope: Scope,
    key: Key,
  ): ConnectorPreferences[Key] {
    const { preferences, unreadablePreferences } = this.#read(scope);
    if (!unreadablePreferences?.includes(key)) return structuredClone(preferences[key]);
    throw new ConnectorError('IDENTITY_CONNECTOR_PREFERENCE_UNAVAILABLE');
  }

  setPreference<Key extends keyof ConnectorPreferences>(
    scope: Scope,
    key: Key,
    value: ConnectorPreferences[Key],
  ): void {
    const { storage } = this.#deps;
    validatePreferences({ [key]: value });
    if (this.#batches.has(scope.identityKey) || !storage.commitPreference) {
      this.mutateSync(scope, ({ preferences }) => {
        preferences[key] = structuredClone(value);
      });
      return;
    }
    this.#assertIdle(scope);
    assertLocalIdentityScope(scope);
    if (storage.commitPreference(scope.identityKey, key, value)) this.#changed.emit(scope);
  }

  /** Commits what `change` makes of a working copy. The changes of one identity run one after another. */
  mutate<Result>(
    scope: Scope,
    change: (document: ConnectorDocument) => Promise<Result>,
    assertCurrent?: () => void,
  ): Promise<Result> {
    if (this.#batches.has(scope.identityKey)) {
      throw new ConnectorError('IDENTITY_CONNECTOR_ASYNC_BATCH_DENIED');
    }
    return this.#mutations.run(scope.identityKey, async () => {
      assertCurrent?.();
      const before = this.#read(scope);
      const after = structuredClone(before);
      const result = await change(after);
      assertCurrent?.();
      this.#commit(scope, before, after);
      return result;
    });
  }

  /** Works like `mutate`, but throws `IDENTITY_CONNECTOR_MUTATION_BUSY` instead of waiting. */
  mutateSync<Result>(scope: Scope, change: (document: ConnectorDocument) => Result): Result {
    return this.batchSync(scope, () => {
      const document = this.snapshot(scope);
      const result = requireSynchronous(change(document));
      validateDocument(document, scope.identityKey);
      this.#batches.set(scope.identityKey, document);
      return result;
    });
  }

  /** Commits the synchronous changes of `work` as one. If `work` throws, nothing is stored. */
  batchSync<Result>(scope: Scope, work: () => Result): Result {
    const { identityKey } = scope;
    if (this.#batches.has(identityKey)) return work();
    this.#assertIdle(scope);
    const before = this.#read(scope);
    this.#batches.set(identityKey, before);
    let result: Result;
    let after: ConnectorDocument;
    try {
      result = requireSynchronous(work());
      after = this.#batches.get(identityKey)!;
    } finally {
      this.#batches.delete(identityKey);
    }
    if (after !== before) this.#commit(scope, before, after);
    return result;
  }

  createCustom(
    scope: Scope,
    name: string,
    config: McpServerConfig,
    displayName?: string,
  ): ConnectorRecord {
    assertIdentityCustomConfig(config);
    const record = { ...createConnectorRecord(name, config), ...(displayName && { displayName }) };
    this.mutateSync(scope, ({ connectors }) => void connectors.push(structuredClone(record)));
    return record;
  }

  #read(scope: Scope): ConnectorDocument {
    assertLocalIdentityScope(scope);
    const { identityKey } = scope;
    const document = this.#batches.get(identityKey) ?? this.#deps.storage.load(identityKey);
    if (!document) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_INITIALIZED');
    if (!this.#validated.has(document)) validateDocument(document, identityKey);
    this.#validated.add(document);
    return document;
  }

  #commit(scope: Scope, before: ConnectorDocument, after: ConnectorDocument): void {
    assertLocalIdentityScope(scope);
    validateDocument(after, scope.identityKey);
    // A stored connector with a runtime connector's name would make the whole catalogue invalid.
    this.#withRuntimeRecords(after, this.#runtimeRecords(scope));
    advanceRevisions(before, after);
    this.#deps.storage.commit(before, after);
    this.#changed.emit(scope);
  }

  #assertIdle({ identityKey }: Scope): void {
    if (!this.#mutations.isBusy(identityKey)) return;
    throw new ConnectorError('IDENTITY_CONNECTOR_MUTATION_BUSY');
  }

  #runtimeRecords(scope: Scope): ReadonlyMap<string, ConnectorRecord> {
    const known = this.#runtimeConnectors;
    return known && isSameIdentityScope(known.scope, scope) ? known.records : new Map();
  }

  /** Returns `document` with copies of `records` added. Throws if they conflict. */
  #withRuntimeRecords(
    document: ConnectorDocument,
    records: ReadonlyMap<string, ConnectorRecord>,
  ): ConnectorDocument {
    if (records.size === 0) return document;
    const connectors = [...document.connectors, ...structuredClone([...records.values()])];
    const catalog = { ...document, connectors };
    validateDocument(catalog, document.identityKey);
    return catalog;
  }
}

function requireSynchronous<Result>(result: Result): Result {
  if (result instanceof Promise) throw new ConnectorError('IDENTITY_CONNECTOR_ASYNC_BATCH_DENIED');
  return result;
}
