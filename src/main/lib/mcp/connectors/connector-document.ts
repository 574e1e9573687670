import { isDeepStrictEqual } from 'node:util';
import {
  connectorNameKey,
  type ConnectorPreferences,
  connectorPreferencesSchema,
  type ConnectorRecord,
  connectorRecordSchema,
} from '#shared/mcp/connector.ts';
import { programKey } from '#shared/mcp/programs.ts';
import { hasTransport, type StoredServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

/** The connectors of one identity, in display order, and its connector preferences. */
export interface ConnectorDocument {
  schemaVersion: 1;
  identityKey: string;
  revision: number;
  connectors: ConnectorRecord[];
  preferences: ConnectorPreferences;
  /** The preferences whose rows cannot be read. They have their defaults in `preferences`. */
  unreadablePreferences?: string[];
}

/** Persists connector documents. */
export interface ConnectorStorage {
  initialize(identityKey: string): void;
  /** Returns undefined if the identity is not initialised. Callers must not change the result. */
  load(identityKey: string): ConnectorDocument | undefined;
  /** Durably replaces `before` with `after`, or throws and changes nothing. */
  commit(before: ConnectorDocument, after: ConnectorDocument): void;
  /** Writes a single preference and returns whether it changed. */
  commitPreference?(identityKey: string, key: keyof ConnectorPreferences, value: unknown): boolean;
}

export function createEmptyDocument(identityKey: string): ConnectorDocument {
  const preferences = connectorPreferencesSchema.parse({});
  return { schemaVersion: 1, identityKey, revision: 0, connectors: [], preferences };
}

export function findByName(
  { connectors }: Pick<ConnectorDocument, 'connectors'>,
  name: string,
): ConnectorRecord | undefined {
  const nameKey = connectorNameKey(name);
  return connectors.find((record) => connectorNameKey(record.name) === nameKey);
}

/** Works like `findByName`, but throws if there is no such connector. */
export function requireRecord(document: ConnectorDocument, name: string): ConnectorRecord {
  const record = findByName(document, name);
  if (!record) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
  return record;
}

/** Throws unless the document belongs to the identity and could be read back after it is stored. */
export function validateDocument(document: ConnectorDocument, identityKey: string): void {
  const { schemaVersion, revision, connectors, preferences } = document;
  const isWellFormed =
    document.identityKey === identityKey &&
    schemaVersion === 1 &&
    Number.isInteger(revision) &&
    Array.isArray(connectors);
  if (!isWellFormed) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_STORE');
  if (!connectors.every(isValidRecord)) throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
  assertUnique(connectors.map(({ connectorId }) => connectorId));
  assertUnique(connectors.map(({ name }) => connectorNameKey(name)));
  validatePreferences(preferences);
}

export function validatePreferences(preferences: object): void {
  const { error } = connectorPreferencesSchema.strict().safeParse(preferences);
  if (error) throw new ConnectorError('IDENTITY_CONNECTOR_PREFERENCE_DENIED', error);
}

export function isValidRecord(value: unknown): value is ConnectorRecord {
  const { data: record } = connectorRecordSchema.safeParse(value);
  if (!record) return false;
  const { source, configBucket, config, claimState } = record;
  if (source === 'builtin_connector') return configBucket === undefined;
  const isComplete = hasTransport(config) || config.type === 'guided-setup';
  return isComplete || configBucket !== undefined || claimState !== undefined;
}

export function assertUnique(keys: readonly string[]): void {
  if (new Set(keys).size !== keys.length) throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
}

/** Returns whom a connector's configuration reaches: its servers, and the program with its package in any version. */
function targetOf({ url = '', command, args = [], env = {} }: StoredServerConfig): string[] {
  const toOrigin = (text: string) => URL.parse(text)?.origin ?? [];
  return [
    URL.parse(url)?.origin ?? url,
    ...Object.values(env).flatMap(toOrigin),
    programKey(command),
    ...args.map((argument) => argument.replace(/(?<=.)@[\w.+-]+$/, '')),
  ];
}

/**
 * Raises the revisions of `after` and of its changed configurations. One that reaches another server or program than
 * before loses the keys that the user has given to the former one. Throws if a configuration holds tokens.
 */
export function advanceRevisions(before: ConnectorDocument, after: ConnectorDocument): void {
  after.revision = before.revision + 1;
  for (const record of after.connectors) {
    const known = before.connectors.find(({ connectorId }) => connectorId === record.connectorId);
    if (known && isDeepStrictEqual(known.config, record.config)) continue;
    // Tokens belong in the credential store. Here every refresh would raise the revision and end the connection.
    if ('_oauth' in record.config) throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
    if (!known) continue;
    record.configRevision = known.configRevision + 1;
    const isHandedOn =
      hasTransport(known.config) &&
      isDeepStrictEqual(known.config._parameters, record.config._parameters) &&
      !isDeepStrictEqual(targetOf(known.config), targetOf(record.config));
    if (isHandedOn) delete record.config._parameters;
  }
}
