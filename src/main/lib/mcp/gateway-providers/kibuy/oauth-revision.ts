import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { IdentityConnectorConfigStore } from '../../connectors/connector-store.ts';
import { isKibuyMcpConnector } from './connector.ts';

/** Follows the merchant connector through a sign-in, during which its command may be published. */
export interface OAuthRevisionTracker {
  readonly scope: LocalIdentityScope;
  readonly connectorId: string;
  /** Returns the current record. Throws `IDENTITY_OAUTH_STALE` after any other change of the connector. */
  assertCurrent: () => ConnectorRecord;
  release: Dispose;
}

/** Returns undefined unless the record is the merchant connector as a market installed it. */
export function captureKibuyMcpOAuthRevision(
  scope: LocalIdentityScope,
  record: ConnectorRecord,
  store: Pick<IdentityConnectorConfigStore, 'execution' | 'onChanged'>,
): OAuthRevisionTracker | undefined {
  const { connectorId, name, source, config } = record;
  const isTracked =
    source === 'market' && config.authType === 'gateway-oauth' && isKibuyMcpConnector(name, config);
  if (!isTracked) return undefined;
  const stored = store.execution(scope, connectorId);
  const kept = stored && withoutCli(stored);
  let revision = record.configRevision;
  let isStale = false;

  const assertCurrent = (): ConnectorRecord => {
    assertLocalIdentityScope(scope);
    const current = isStale ? undefined : store.execution(scope, connectorId);
    const isUnchanged = current?.configRevision === revision;
    const isPublication =
      current?.configRevision === revision + 1 && isDeepStrictEqual(withoutCli(current), kept);
    if (!current || !(isUnchanged || isPublication)) {
      isStale = true;
      throw new CodedError('IDENTITY_OAUTH_STALE');
    }
    revision = current.configRevision;
    return current;
  };

  assertCurrent();
  const release = store.onChanged((changed) => {
    if (!isSameIdentityScope(changed, scope)) return;
    try {
      assertCurrent();
    } catch {
      // The next `assertCurrent` reports it to the sign-in.
      isStale = true;
    }
  });
  return { scope, connectorId, assertCurrent, release };
}

/** Publishing the connector's command changes nothing but `cli`. */
function withoutCli(record: ConnectorRecord): object {
  return { ...record, configRevision: 0, config: { ...record.config, cli: undefined } };
}
