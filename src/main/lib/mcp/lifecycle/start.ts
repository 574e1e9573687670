import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { postLoginHookManager } from '#main/auth/post-login/hook-manager.ts';
import { getDeviceUserDataDir, PathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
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
    isIdentityMode: IS_LOCAL_IDENTITY_PHASE1A,
    getUserId,
    pool: runtime.pool,
    initMcpClientPool: () => runtime.reloadMcpAdaptor(),
    flows: runtime.oauthFlows,
    connectors: getInProcessConnectors(),
    log,
  }));
}

const captureStart = (operation: () => Promise<void>) =>
  captureProviderStartupOperation(() => getAuthManagerV2().getLocalIdentityStatus(), operation);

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
function followIdentity(accounts = getAuthManagerV2()): Dispose {
  const inProcess = getInProcessConnectors();
  let followed: LocalIdentityScope | undefined;
  let running = Promise.resolve();
  const follow = (): void => {
    const { scope, pausedScope } = accounts.getLocalIdentityStatus();
    const next = scope ?? pausedScope;
    if (next && followed && isSameIdentityScope(next, followed)) return;
    const before = followed;
    followed = scope;
    const switchIdentity = async (): Promise<void> => {
      if (before) {
        await inProcess.teardownExternalMcpClients('identity-left');
        await inProcess.discardIdentityProviderAuthFlows();
      }
      if (!scope) return;
      await businessAdmission.whenTaskExecutionAvailable();
      if (followed === scope) {
        await captureStart(() => inProcess.activateIdentityProviders(scope))?.();
      }
    };
    // A quick sign-in must not be undone by the teardown of the sign-out before it.
    running = running.then(switchIdentity).catch((error: unknown) => {
      log.warn('Failed to switch the in-process connectors', { error: errorMessage(error) });
    });
    getMcpRuntime().pool.trackInProcessStart(running);
  };
  follow();
  return accounts.onLocalIdentityStatusChanged(follow);
}

/** Resets the connectors at each sign-in and ends them at sign-out, until disposed. */
export function followSignIns(): Dispose {
  const pool = getMcpPoolLifecycle();
  postLoginHookManager.register({
    name: 'mcp',
    async onLogin() {
      // With identities, the former token file belongs to whoever claims the earlier data.
      if (!IS_LOCAL_IDENTITY_PHASE1A) {
        const { authTokens: tokens } = getMcpRuntime();
        const legacyFile = () =>
          PathManager.sharedApplicationResources(getDeviceUserDataDir()).mcpAuth;
        await migrateMcpOAuthTokensOnLogin({ tokens, getUserId, legacyFile, log });
      }
      await pool.startOrResetMcpPoolForLogin('post_login');
    },
  });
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
    ...(IS_LOCAL_IDENTITY_PHASE1A ? [followIdentity()] : []),
  ];
  return () => disposals.forEach((dispose) => dispose());
}
