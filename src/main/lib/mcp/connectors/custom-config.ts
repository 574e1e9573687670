import { randomUUID } from 'node:crypto';
import { isRecord } from '#shared/json.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig, StoredServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

/** The fields that only say how a connector is shown. */
export const DISPLAY_FIELDS = [
  '_displayName',
  '_displayName_zh',
  '_displayNameI18n',
  '_displayDescription',
  '_displayDescription_zh',
  '_displayDescriptionI18n',
  '_iconUrl',
] as const;

/** The fields that can change without changing which server receives the credentials. */
const harmlessFields = new Set<string>([
  'enabled',
  'autoAuth',
  'timeout',
  'lazyLoadable',
  '_authResetByUser',
  ...DISPLAY_FIELDS,
]);

/** Throws unless `config` is an object without system-managed fields. */
export function assertIdentityCustomConfig(config: unknown): asserts config is McpServerConfig {
  if (!isRecord(config)) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_CONFIG');
  if (config._installSource === 'tamblo-pellum') {
    throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
  }
  if ('_customApiKey' in config) throw new ConnectorError('API_KEY_TEST_REQUIRED');
  const isManaged = Object.keys(config).some(
    // An embedded page names itself as the install source, so that it can replace its own connectors.
    (name) => name.startsWith('_') && name !== '_installSource' && !harmlessFields.has(name),
  );
  if (isManaged) throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
}

/** Creates the record of a new connector. Its source follows from the managed fields of `config`. */
export function createConnectorRecord(name: string, config: StoredServerConfig): ConnectorRecord {
  return {
    schemaVersion: 1,
    connectorId: randomUUID(),
    name,
    displayName: config._displayName ?? name,
    source: config._source ?? (config._managedByPlugin ? 'plugin' : 'custom'),
    enabled: config.enabled !== false,
    configRevision: 1,
    config: structuredClone(config),
  };
}

/** Returns the fields that are kept when a connector is pointed at another server. */
export function pickHarmless(config: StoredServerConfig): object {
  return Object.fromEntries(Object.entries(config).filter(([name]) => harmlessFields.has(name)));
}
