import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { type ConnectorDocument, findByName } from './connector-document.ts';
import { ConnectorError } from './connector-error.ts';
import { createConnectorRecord, isSameServer } from './custom-config.ts';

export interface ImportedConnector {
  name: string;
  config: McpServerConfig;
  /** The connector to replace, as the caller last saw it. */
  expected?: Pick<ConnectorRecord, 'connectorId' | 'configRevision'>;
}

/** Adds the connector to `document`, or replaces the expected one if it still addresses the same server. */
export function importInto(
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
  const record = createConnectorRecord(name, config);
  if (!known) {
    document.connectors.push(record);
    return;
  }
  if (!isSameServer(known.config, config)) {
    throw new ConnectorError('IDENTITY_CONNECTOR_IMPORT_AUTH_CONTEXT_CHANGED');
  }
  const { enabled, displayName } = record;
  Object.assign(known, { config: record.config, enabled, displayName });
}
