import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { getConnectorManagementAccessPolicySnapshot } from '../access/management-policy.ts';
import { ResidentDefinitions } from './resident-definitions.ts';
import { getMcpPoolLifecycle } from '../lifecycle/start.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import { getGatewayProviders } from './gateway-providers.ts';
import { getHostedConnectors, startHostedConnectors } from './hosted/hosted-connectors.ts';
import { kibuyRules } from './kibuy/connector.ts';

/** Connects the connectors behind the product's gateway, until disposed. */
export function startGatewayProviders(): Dispose {
  const runtime = getMcpRuntime();
  const accounts = getAuthManagerV2();
  const resident = new ResidentDefinitions({
    pool: runtime.pool,
    accessPolicy: getConnectorManagementAccessPolicySnapshot,
    getScope: () => accounts.getLocalIdentityStatus().scope,
  });
  getMcpPoolLifecycle().registerFollowers({
    hostedProvider: {
      cancelPendingAuthorizations: () =>
        getHostedConnectors().composio.cancelPendingAuthorizations(),
      reset: (options) => getHostedConnectors().composioRuntimeService.reset(options),
    },
  });
  const disposals = [
    runtime.service.extensions.register({ kibuy: kibuyRules }),
    runtime.authorizations.register(getGatewayProviders().authorizer),
    runtime.setHostedApplications(() =>
      getHostedConnectors().composioRuntimeService.listApplications(),
    ),
    startHostedConnectors(),
    resident.start(),
  ];
  return () => disposeAll(disposals);
}
