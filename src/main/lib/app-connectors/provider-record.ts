import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';

/**
 * Creates or enables the record without which the pool refuses a provider. Throws if the user has a connector of their
 * own by that name.
 */
export function ensureProviderRecord(
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'mutateSync'>,
  scope: LocalIdentityScope,
  name: string,
  displayName = name,
): ConnectorRecord {
  const sourceRef = `provider:${name}`;
  const known = store.byName(scope, name);
  if (known && known.sourceRef !== sourceRef)
    throw new CodedError('IDENTITY_PROVIDER_NOT_INSTALLED');
  if (known?.enabled) return known;
  store.mutateSync(scope, ({ connectors }) => {
    const record = connectors.find((candidate) => candidate.name === name);
    if (record) record.enabled = true;
    else {
      connectors.push({
        schemaVersion: 1,
        connectorId: name,
        name,
        displayName,
        source: 'builtin_connector',
        sourceRef,
        enabled: true,
        configRevision: 1,
        config: {},
      });
    }
  });
  return store.byName(scope, name)!;
}
