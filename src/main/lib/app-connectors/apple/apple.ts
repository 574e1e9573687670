import { decideConnectorAccess } from '#main/lib/mcp/access/access-policy.ts';
import { ConnectorError } from '#main/lib/mcp/connectors/connector-error.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { connectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { getBundleDisplayName } from '#shared/profile/product.ts';
import { AppleConnectors } from './apple-connectors.ts';
import { APPLE_CONNECTORS_META, APPLE_LIFECYCLE_ID } from './connector-meta.ts';
import { createJxaRunner } from './jxa/execute-jxa.ts';
import { InProcessPoolEntry } from './pool-entry.ts';

let connectors: AppleConnectors | undefined;

/** Returns the connectors to macOS's own applications. On other systems they cannot be switched on. */
export function getAppleConnectors(): AppleConnectors {
  return (connectors ??= createAppleConnectors());
}

function createAppleConnectors(): AppleConnectors {
  const log = createCategoryLogger('AppleConnectors');
  const { pool, identityConnectorConfigOwner: store, executionPolicy } = getMcpRuntime();
  return new AppleConnectors({
    platform: process.platform,
    executeJxa: createJxaRunner({ runProgram, log }),
    entry: new InProcessPoolEntry({ store, pool, log }),
    settings: {
      isEnabled: (scope, id) =>
        store.preference(scope, APPLE_CONNECTORS_META[id].settingKey) === true,
      setEnabled: (scope, id, isEnabled) =>
        store.setPreference(scope, APPLE_CONNECTORS_META[id].settingKey, isEnabled),
    },
    lifecycle: connectorLifecycle,
    assertAllowed() {
      const target = { source: 'recommended', id: APPLE_LIFECYCLE_ID } as const;
      if (decideConnectorAccess(executionPolicy.getSnapshot(), target, 'enable')) return;
      throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
    },
    productName: getBundleDisplayName(['en']),
    log,
  });
}
