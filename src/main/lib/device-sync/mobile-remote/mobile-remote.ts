import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import {
  assertLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getMainSessionRuntimes } from '#main/lib/agent-engines/engines.ts';
import { getCommandIntents } from '#main/lib/agent-engines/hidden-turns/permission-models.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { markLocalContentRead } from '#main/lib/desktop-presence/unread/read-content.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getAwarenessDir } from '#main/lib/memory/store/awareness-paths.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { MobileRemoteStatus } from '#shared/device-sync/mobile-remote.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getDeviceGateway } from '../gateway/current-gateway.ts';
import { getPersistedGatewayDeviceId } from '../gateway/device-name.ts';
import { createGatewayEventPump } from '../gateway/event-pump.ts';
import {
  followRemoteAdmission,
  isAcpHostEnabled,
  isAcpHostPolicyAdmitted,
  isRemoteControlDisabledByPolicy,
  onRemoteAccessChanged,
  writeAcpHostEnabledSetting,
} from '../gateway/remote-access.ts';
import {
  registerPersonalAssistantFeature,
  initializePersonalAssistantGray,
} from '../assistant-access/rollout.ts';
import {
  bootstrapAcpHostIfEnabled,
  getAcpHostBootstrapFailureCode,
  getAcpHostRuntime,
  stopAcpHost,
} from '../session-sdk/acp-host.ts';
import {
  type AcpHostRuntime,
  createAcpHostRuntime,
  peekRealSessionSdk,
} from '../session-sdk/acp-host-runtime.ts';
import { assembleMobileRemote } from './assemble-mobile-remote.ts';
import { publishSessionRecords } from './session-records.ts';

const log = createCategoryLogger('MobileRemote');
/** Starts and stops happen one after another, so that the last request counts. */
const changes = new KeyedMutex<'runtime'>();
let releaseConnection: Dispose | undefined;

export function getMobileRemoteStatus(): MobileRemoteStatus {
  const enabled = isAcpHostEnabled();
  const running = getAcpHostRuntime() !== undefined;
  const managedByPolicy = isRemoteControlDisabledByPolicy();
  const gateway = getDeviceGateway();
  const status = {
    enabled,
    running,
    gatewayConnected: gateway.isGatewayConnected(),
    managedByPolicy,
  };
  if (!gateway.isGatewaySdkAvailable()) return { ...status, unavailableReason: 'unsupported' };
  if (managedByPolicy || !enabled || running) return status;
  if (!isAcpHostPolicyAdmitted()) return { ...status, unavailableReason: 'not-offered' };
  const hasFailed = getAcpHostBootstrapFailureCode() !== undefined;
  return { ...status, unavailableReason: hasFailed ? 'start-failed' : 'starting' };
}

/** Switches the current user's remote access on or off. Throws if an organisation forbids it. */
export async function setMobileRemoteEnabled(enabled: boolean): Promise<MobileRemoteStatus> {
  const scope = requireChatIdentityScope();
  if (enabled) {
    if (isRemoteControlDisabledByPolicy()) {
      throw new CodedError('REMOTE_ACCESS_FORBIDDEN', {
        message: 'Remote control is disabled by organization policy.',
      });
    }
    if (!getDeviceGateway().isGatewaySdkAvailable()) return getMobileRemoteStatus();
  }
  writeAcpHostEnabledSetting(enabled);
  await applySwitch(scope);
  assertLocalIdentityScope(scope);
  const status = getMobileRemoteStatus();
  log.info('Mobile remote toggled', { enabled, running: status.running });
  return status;
}

/** Lets phones work with the tasks of whoever is signed in and has switched remote access on. */
export function startMobileRemote(): AsyncDispose {
  const stopAdmission = followRemoteAdmission();
  initializePersonalAssistantGray();
  const stopRollout = registerPersonalAssistantFeature();
  const stopFollowing = followIdentity({
    accounts: getAuthManagerV2(),
    async activate(scope, ending) {
      ending.add(stopRuntime);
      ending.add(
        onRemoteAccessChanged(() => {
          if (isWanted(scope) === (releaseConnection !== undefined)) return;
          applySwitch(scope).catch((error: unknown) =>
            log.warn('Failed to apply a change of remote access', { error: errorMessage(error) }),
          );
        }),
      );
      await applySwitch(scope);
    },
    log,
  });
  return async () => {
    await stopFollowing();
    stopAdmission();
    stopRollout();
  };
}

function isWanted(scope: LocalIdentityScope): boolean {
  return runWithChatIdentityScope(
    scope,
    () => isAcpHostEnabled() && isAcpHostPolicyAdmitted() && !isRemoteControlDisabledByPolicy(),
  );
}

async function applySwitch(scope: LocalIdentityScope): Promise<void> {
  await changes.run('runtime', async () => {
    assertLocalIdentityScope(scope);
    if (!isWanted(scope)) return stopNow();
    releaseConnection ??= getDeviceGateway().requestConnection();
    await runWithChatIdentityScope(scope, () =>
      bootstrapAcpHostIfEnabled({ assemble: async () => startRuntime(scope) }),
    );
    // Nobody else stops a service whose user has left meanwhile.
    try {
      assertLocalIdentityScope(scope);
    } catch (error) {
      await stopNow();
      throw error;
    }
  });
}

const stopRuntime = (): Promise<void> => changes.run('runtime', stopNow);

async function stopNow(): Promise<void> {
  if (!releaseConnection) return;
  await stopAcpHost();
  releaseConnection();
  releaseConnection = undefined;
}

function startRuntime(scope: LocalIdentityScope): AcpHostRuntime {
  const gateway = getDeviceGateway();
  const runtimeId = getPersistedGatewayDeviceId();
  if (!runtimeId) throw new Error('This computer has no device id');
  const chatSessions = getChatSessions();
  const service = assembleMobileRemote({
    runtimeId,
    chatSessions,
    creation: getChatLifecycle().creation,
    inputs: turnInputRepository,
    interactions: runtimeInteractionCoordinator,
    turnEvents: agentTurnEventStream,
    hasAgent: (subChatId) => getMainSessionRuntimes().hasMainSessionDirectoryRuntime(subChatId),
    // Other engines end by themselves when they are idle.
    closeIdleAgent: (subChatId) =>
      getMainSessionRuntimes().releaseMainSessionForHarnessChange(subChatId, 'remote-idle-reclaim'),
    getMemoryDirectory: getAwarenessDir,
    explainCommand: (command) => getCommandIntents().explain(command),
    markRead: markLocalContentRead,
    publish: (publication) => runtimeSdk().sdk.publishSessionEvent(publication),
    hasAssistantAccess: initializePersonalAssistantGray(),
    log,
  });
  const runInScope = <Result>(work: () => Result): Result => runWithChatIdentityScope(scope, work);
  const stops: AsyncDispose[] = [() => service.dispose()];
  const dispose = async (): Promise<void> => {
    for (const stop of stops.splice(0).toReversed()) await stop();
  };
  try {
    const runtime = createAcpHostRuntime({
      runtimeId,
      providers: service.providers,
      serveRequests: (serve) => gateway.serveRequests(serve),
      dispose,
    });
    stops.push(startMobileRemoteGatewayEventPump());
    stops.push(publishSessionRecords({ host: service.host, gateway, runtimeId, runInScope, log }));
    void service.start();
    return runtime;
  } catch (error) {
    void dispose();
    throw error;
  }
}

/** Sends the events of the running service to the gateway until disposed. */
function startMobileRemoteGatewayEventPump(): Dispose {
  const { sdk, outboundEvents } = runtimeSdk();
  const { runtimeId } = sdk;
  const gateway = getDeviceGateway();
  const pump = createGatewayEventPump({
    runtimeId,
    localEventHandlers: outboundEvents,
    isEventCurrent: outboundEvents.isCurrent,
    getClient: () => gateway.getGatewayClient(),
    onGatewayEvent: gateway.onGatewayEvent,
  });
  pump.done.catch((error: unknown) =>
    log.error('Gateway event pump failed', { error: errorMessage(error) }),
  );
  log.info('Gateway event pump started', { runtimeId });
  return pump.stop;
}

function runtimeSdk() {
  const real = peekRealSessionSdk();
  if (!real) throw new Error('The service for other devices is not running');
  return real;
}
