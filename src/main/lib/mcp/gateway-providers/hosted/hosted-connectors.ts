import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { executeAuthFetch } from '#main/auth/api/auth-fetch.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  createNuvikWorkApiConfig,
  getNuvikWorkClientHeaders,
} from '#main/lib/config/product-api/api-config.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { getConnectorManagementAccessPolicySnapshot } from '../../access/management-policy.ts';
import { getMcpRuntime } from '../../mcp-runtime.ts';
import { readEnvironment } from '../gateway-providers.ts';
import { ComposioClient } from './composio-client.ts';
import { ComposioConnectorServiceImpl } from './composio-connectors.ts';
import { ComposioRuntime } from './composio-runtime.ts';
import { HubRequests } from './hub-requests.ts';

interface HostedConnectors {
  hub: HubRequests;
  composio: ComposioConnectorServiceImpl;
  composioRuntimeService: ComposioRuntime;
  client: ComposioClient;
}

const log = createCategoryLogger('HostedConnectors');

let instance: HostedConnectors | undefined;

export function getHostedConnectors(): HostedConnectors {
  return (instance ??= createHostedConnectors());
}

function createHostedConnectors(): HostedConnectors {
  const accounts = getAuthManagerV2();
  const mcp = getMcpRuntime();
  const hub = new HubRequests({
    baseUrl: () => createNuvikWorkApiConfig().baseUrl,
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: executeAuthFetch,
        resolveAuthManager: getAuthManagerV2,
      }),
    getClientHeaders: (appModeId) =>
      getNuvikWorkClientHeaders({ appModeId, projectEnv: process.env.NUVIKWORK_PROJECT_ENV }),
  });
  const runtime = new ComposioRuntime({
    environment: readEnvironment,
    identityParts: () => {
      const identityKey = accounts.getLocalIdentityStatus().scope?.identityKey;
      return identityKey === undefined ? undefined : [identityKey];
    },
    onConfigurationChanged: () => {
      client.refreshComposioConfiguration().catch((error: unknown) => {
        log.warn('Failed to apply the hosted applications', { error: errorMessage(error) });
      });
    },
    log,
  });
  const client = new ComposioClient({
    runtime,
    pool: mcp.pool,
    store: mcp.identityConnectorConfigOwner,
    accounts: getAuthManagerV2,
    admission: businessAdmission,
    getScope: () => accounts.getLocalIdentityStatus().scope,
    reloadAdmittedMcpAdaptor: (scope) => mcp.reloadAdmittedMcpAdaptor(scope),
  });
  const composio = new ComposioConnectorServiceImpl({
    hub,
    runtime,
    accessPolicy: getConnectorManagementAccessPolicySnapshot,
    getAccounts: getAuthManagerV2,
  });
  return { hub, composio, composioRuntimeService: runtime, client };
}

/** Follows the signed-in account with the hosted applications, until disposed. */
export function startHostedConnectors(): Dispose {
  const { composio, composioRuntimeService: runtime } = getHostedConnectors();
  const accounts = getAuthManagerV2();
  let isLoaded = false;
  const load = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    // The identity is active before the server has confirmed the account.
    if (!scope || isLoaded || !accounts.captureAuthOperationIdentity()) return;
    isLoaded = true;
    runWithChatIdentityScope(scope, () => composio.refreshRuntime()).catch((error: unknown) => {
      // The next change of the account, or opening the connector screens, tries again.
      isLoaded = false;
      log.info('Hosted applications are unavailable', { error: errorMessage(error) });
    });
  };
  const subscriptions = [
    onIdentityChanged(accounts, () => {
      isLoaded = false;
      composio.cancelPendingAuthorizations();
      runtime.reset({ refreshConfigurations: false });
    }),
    accounts.onLocalIdentityStatusChanged(load),
    accounts.onIdentityCalibrated(load),
    accounts.onAuthContextChanged(load),
  ];
  load();
  return () => disposeAll(subscriptions);
}
