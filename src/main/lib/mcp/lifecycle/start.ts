import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { postLoginHookManager } from '#main/auth/post-login/hook-manager.ts';
import { getDeviceUserDataDir, PathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { ConnectorReconciler } from '../access/policy-changes.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import { migrateMcpOAuthTokensOnLogin } from '../oauth/legacy-tokens.ts';
import { InProcessConnectors } from './in-process-connectors.ts';
import { McpPoolLifecycle } from './pool-lifecycle.ts';
import { captureProviderStartupOperation } from './startup-operation.ts';

const log = createCategoryLogger('Mcp');
const getUserId = (): string | undefined => getAuthManagerV2().getUser()?.id;

let connectors: InProcessConnectors | undefined;
let lifecycle: McpPoolLifecycle | undefined;

export function getInProcessConnectors(): InProcessConnectors {
  return (connectors ??= new InProcessConnectors({ log }));
}

export function getMcpPoolLifecycle(): McpPoolLifecycle {
  const runtime = getMcpRuntime();
  return (lifecycle ??= new McpPoolLifecycle({
    isIdentityMode: runtime.isIdentityMode,
    getUserId,
    pool: runtime.pool,
    initMcpClientPool: () => runtime.reloadMcpAdaptor(),
    flows: runtime.oauthFlows,
    connectors: getInProcessConnectors(),
    log,
  }));
}

const captureStart = (operation: () => Promise<void>) =>
  captureProviderStartupOperation(
    getMcpRuntime().isIdentityMode ? () => getAuthManagerV2().getLocalIdentityStatus() : undefined,
    operation,
  );

/** Keeps the in-process connectors in line with the access policy. */
function followAccessPolicy(): Dispose {
  const reconciler = new ConnectorReconciler({
    captureProviderStartupOperation: captureStart,
    log,
  });
  return getMcpRuntime().executionPolicy.onChanged(() => {
    const connectors = getInProcessConnectors().listReconciliations();
    void reconciler.reconcile('access-policy-changed', connectors);
  });
}

/** Starts the in-process connectors for each identity that becomes active, and stops them when it leaves. */
function followIdentityWithConnectors(): AsyncDispose {
  const inProcess = getInProcessConnectors();
  const { pool } = getMcpRuntime();
  let start = createSignal();
  return followIdentity({
    accounts: getAuthManagerV2(),
    async activate(scope, ending) {
      const { done, finish } = start;
      pool.trackInProcessStart(done);
      const started = activateProviders(scope).finally(finish);
      ending.add(async () => {
        // Listings already wait for the connectors of the next identity, which start after these have stopped.
        start = createSignal();
        pool.trackInProcessStart(start.done);
        // A connector that is still starting would miss its stop.
        await started.catch(() => {});
        await inProcess.teardownExternalMcpClients('identity-left');
        await inProcess.discardIdentityProviderAuthFlows();
      });
      await started;
    },
    log,
  });
}

function createSignal() {
  let finish = (): void => {};
  const done = new Promise<void>((resolve) => (finish = resolve));
  return { done, finish };
}

async function activateProviders(scope: LocalIdentityScope): Promise<void> {
  await businessAdmission.whenTaskExecutionAvailable();
  const activate = captureStart(() => getInProcessConnectors().activateIdentityProviders(scope));
  if (!activate) throw new CodedError('IDENTITY_AUTHORIZATION_PAUSED');
  await activate();
}

/** Resets the connectors at each sign-in and ends them at sign-out, until disposed. */
export function followSignIns(): AsyncDispose {
  const pool = getMcpPoolLifecycle();
  const { isIdentityMode, authTokens: tokens } = getMcpRuntime();
  postLoginHookManager.register({
    name: 'mcp',
    async onLogin() {
      // With identities, the former token file belongs to whoever claims the earlier data.
      if (!isIdentityMode) {
        const legacyFile = () =>
          PathManager.sharedApplicationResources(getDeviceUserDataDir()).mcpAuth;
        await migrateMcpOAuthTokensOnLogin({ tokens, getUserId, legacyFile, log });
      }
      await pool.startOrResetMcpPoolForLogin('post_login');
    },
  });
  const stopFollowing = isIdentityMode ? followIdentityWithConnectors() : undefined;
  const disposals = [
    getAuthManagerV2().onAuthContextCleared(() => {
      pool.destroyMcpPoolForLogout().catch((error: unknown) => {
        log.warn('Failed to end the connectors at sign-out', { error: errorMessage(error) });
      });
    }),
    followAccessPolicy(),
    getProxyController().registerAgentRuntimes({
      // The caller does not wait, because a server can take a minute to start.
      disposeAgentRuntimesAfterProxyChange: async () =>
        void getMcpRuntime()
          .pool.instances.restartPrograms()
          .catch((error: unknown) => {
            log.warn('Failed to restart the connectors', { error: errorMessage(error) });
          }),
    }),
  ];
  return async () => {
    disposeAll(disposals);
    await stopFollowing?.();
  };
}
