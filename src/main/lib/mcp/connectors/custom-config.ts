import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '#shared/json.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig, StoredServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

/** What a connector may be called and how it may behave without becoming another one. */
const harmlessFields = new Set([
  'enabled',
  'autoAuth',
  'timeout',
  'lazyLoadable',
  '_authResetByUser',
  '_displayName',
  '_displayName_zh',
  '_displayNameI18n',
  '_displayDescription',
  '_displayDescription_zh',
  '_displayDescriptionI18n',
  '_iconUrl',
]);

/** A configuration of the user's own says nothing that only the application notes. */
export function assertIdentityCustomConfig(config: unknown): asserts config is McpServerConfig {
  if (!isRecord(config)) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_CONFIG');
  if ('_customApiKey' in config) throw new ConnectorError('API_KEY_TEST_REQUIRED');
  const isManaged = Object.keys(config).some(
    (name) => name.startsWith('_') && !harmlessFields.has(name),
  );
  if (isManaged) throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
}

export function toCustomRecord(name: string, config: StoredServerConfig): ConnectorRecord {
  return {
    schemaVersion: 1,
    connectorId: randomUUID(),
    name,
    displayName: config._displayName ?? name,
    source: config._source ?? 'custom',
    enabled: config.enabled !== false,
    configRevision: 1,
    config: structuredClone(config),
  };
}

/** Whether the credentials of the one may go where the other leads. */
export function isSameServer(one: StoredServerConfig, other: StoredServerConfig): boolean {
  return isDeepStrictEqual(withoutHarmless(one), withoutHarmless(other));
}

/** What may stay when a connector is led to another server. */
export function pickHarmless(config: StoredServerConfig): object {
  return Object.fromEntries(Object.entries(config).filter(([name]) => harmlessFields.has(name)));
}

function withoutHarmless(config: StoredServerConfig): object {
  return Object.fromEntries(
    Object.entries(config).filter(
      ([name, value]) => value !== undefined && !harmlessFields.has(name),
    ),
  );
}
