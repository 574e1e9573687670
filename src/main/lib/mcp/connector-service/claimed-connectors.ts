import { isDeepStrictEqual } from 'node:util';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';
import {
  type ConnectorPreferences,
  connectorPreferencesSchema,
  type ConnectorRecord,
} from '#shared/mcp/connector.ts';
import { storedServerConfigSchema } from '#shared/mcp/server-config.ts';
import {
  advanceRevisions,
  type ConnectorDocument,
  findByName,
  isValidRecord,
  validateDocument,
} from '../connectors/connector-document.ts';
import {
  createIdentityEncryptionProvider,
  type IdentityEncryptionProvider,
} from '../connectors/connector-encryption.ts';
import { IdentityConnectorSqliteRepository } from '../connectors/connector-repository.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import { pellumInstallConfig } from '../connectors/pellum-config.ts';
import { resolveConnectionConfig } from '../markets/definitions/connection-config.ts';
import { IdentityConnectorCredentials } from '../oauth/connector-credentials.ts';
import { tokenBindingOf } from '../oauth/connector-tokens.ts';
import type { McpOAuthToken } from '../oauth/oauth-token.ts';
import { isReservedServerName } from './custom-entries.ts';

const log = createCategoryLogger('Mcp');

/** An entry of the connector file that all accounts of a computer shared. */
export interface SharedConnectorEntry {
  name: string;
  definition: unknown;
  configBucket?: 'cliConnectors';
}

/**
 * Returns the connector that an entry becomes for an identity, or undefined if the entry is not the user's own: plugins,
 * organisations and the application bring theirs again. A market connector that cannot be used as it is has to be set up
 * anew.
 */
export function createClaimedConnector(
  { name, definition, configBucket }: SharedConnectorEntry,
  identityKey: string,
): ConnectorRecord | undefined {
  if (!isRecord(definition) || isReservedServerName(name)) return undefined;
  // Tokens have a store of their own.
  const { _oauth, ...fields } = definition;
  const parsed = storedServerConfigSchema.safeParse(fields);
  if (parsed.success) {
    const record = createConnectorRecord(name, withImporter(parsed.data, identityKey));
    if (record.source !== 'market' && record.source !== 'custom') return undefined;
    const { _marketId: sourceRef } = parsed.data;
    Object.assign(record, sourceRef && { sourceRef }, configBucket && { configBucket });
    if (isValidRecord(record)) return record;
  }
  const { _source, _marketId } = fields;
  if (_source !== 'market' || typeof _marketId !== 'string') return undefined;
  const record = createConnectorRecord(name, { enabled: false, _source, _marketId });
  return { ...record, sourceRef: _marketId, claimState: 'requires_setup' };
}

type StoredConfig = ConnectorRecord['config'];

/** A connector of the messaging product's hub works only for the identity that it was imported for. */
function withImporter(config: StoredConfig, importIdentityKey: string): StoredConfig {
  const { _tambloPellum: hub, url, _displayName, _displayDescription, _iconUrl } = config;
  if (!hub || url === undefined) return config;
  const { mcpId, sourceOrgId, source, importCorpId } = hub;
  const item = {
    mcpId,
    sourceOrgId,
    source,
    displayName: _displayName ?? mcpId,
    description: _displayDescription,
    iconUrl: _iconUrl,
    config: { type: 'http', url } as const,
  };
  return pellumInstallConfig(item, { importIdentityKey, importCorpId });
}

/** What an identity receives of the connectors that all accounts shared. */
export interface ClaimedConnectors {
  records: readonly ConnectorRecord[];
  preferences: Partial<ConnectorPreferences>;
  /** By the name of the connector. */
  tokens: ReadonlyMap<string, McpOAuthToken>;
}

/** Stores claimed connectors for an identity that need not be signed in. */
export class ClaimedConnectorStore {
  readonly #repository: IdentityConnectorSqliteRepository;
  readonly #credentials: IdentityConnectorCredentials;

  constructor(encryption: IdentityEncryptionProvider) {
    this.#repository = new IdentityConnectorSqliteRepository({ encryption, log });
    this.#credentials = new IdentityConnectorCredentials({ encryption, log });
  }

  /**
   * Adds the connectors in the caller's transaction, and returns those that are stored now. A connector or preference that
   * the identity has already stays as it is.
   */
  add(identityKey: string, { records, preferences, tokens }: ClaimedConnectors): ConnectorRecord[] {
    this.#repository.initialize(identityKey);
    const before = this.#repository.load(identityKey)!;
    const after = structuredClone(before);
    const added = records.filter(({ name }) => !findByName(before, name));
    after.connectors.push(...structuredClone(added));
    this.#addPreferences(after, preferences);
    if (isDeepStrictEqual(before, after)) return [];
    validateDocument(after, identityKey);
    advanceRevisions(before, after);
    this.#repository.commit(before, after);
    for (const record of added) {
      const token = tokens.get(record.name);
      if (!token) continue;
      const binding = tokenBindingOf(resolveConnectionConfig(record, log));
      this.#credentials.adopt(identityKey, record.connectorId, { ...token, binding });
    }
    const ids = new Set(added.map(({ connectorId }) => connectorId));
    const { connectors } = this.#repository.load(identityKey)!;
    return connectors.filter(({ connectorId }) => ids.has(connectorId));
  }

  #addPreferences(document: ConnectorDocument, claimed: Partial<ConnectorPreferences>): void {
    const defaults = connectorPreferencesSchema.parse({});
    const { preferences, connectors, unreadablePreferences = [] } = document;
    const { connectorDisabledTools = {}, ...others } = claimed;
    for (const [key, value] of Object.entries(others)) {
      const name = key as keyof typeof others;
      const isChosen = !isDeepStrictEqual(preferences[name], defaults[name]);
      if (isChosen || unreadablePreferences.includes(name)) continue;
      Object.assign(preferences, { [name]: value });
    }
    // They were stored by name, and are stored by id now.
    for (const [name, tools] of Object.entries(connectorDisabledTools)) {
      const record = connectors.find((known) => known.name === name || known.connectorId === name);
      if (record) preferences.connectorDisabledTools[record.connectorId] ??= tools;
    }
  }
}

export function createClaimedConnectorStore(): ClaimedConnectorStore {
  return new ClaimedConnectorStore(createIdentityEncryptionProvider(() => getShell().secrets));
}
