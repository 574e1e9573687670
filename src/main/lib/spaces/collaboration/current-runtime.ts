import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import {
  getDeviceGateway,
  readGatewayDiscovery,
} from '#main/lib/device-sync/gateway/current-gateway.ts';
import { SharedChannel } from '#main/lib/device-sync/gateway/shared-channel.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { collaborationDiagnostics } from '#main/lib/observability/collaboration/collaboration-diagnostics.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { errorCode } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SPACE_STREAM } from '#shared/spaces/conversation.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { getSpaceDevSession } from '../api/dev-session.ts';
import { getSpaceApi } from '../api/space-api.ts';
import { getSpaceDrives } from '../drive/space-drives.ts';
import { toCollaborationAccount } from './account-binding.ts';
import { CollaborationRuntime } from './collaboration-runtime.ts';
import {
  collaborationDebugSettings,
  isCollaborationSpaceEnabled,
  readCollaborationConfiguration,
  readEffectiveCollaborationConfiguration,
  requireSyncContract,
  validateCollaborationSyncDiscovery,
} from './configuration.ts';
import {
  createCollaborationProtocolLogger,
  type ProtocolLogger,
} from './diagnostics/protocol-logger.ts';
import {
  createCollaborationStabilityReporter,
  type StabilityReport,
} from './diagnostics/stability-reporter.ts';
import { SPACES_CONSUMER } from './live/live-channel.ts';
import { createPushAlignmentWatch } from './live/push-alignment.ts';
import { SpacePushService } from './live/space-push-service.ts';
import { syncPackage } from './sync-package.ts';

const runtime = new LazyService(initializeCollaborationRuntime);

/** Returns the runtime behind every page that shows spaces. */
export const getCollaborationRuntime = runtime.get;
export const followCollaborationRuntime = runtime.follow;

export const getCollaborationService = () => getCollaborationRuntime().service;
export const getSpacePushService = () => getCollaborationRuntime().pushes;

/** Returns the account whose spaces are used: that of the development session, or the signed-in one once it is confirmed. */
export function getVerifiedCollaborationScope(): SpaceScope | undefined {
  const { user } = getSpaceDevSession() ?? {};
  if (user) return { userId: user.id, orgId: user.orgId };
  const accounts = getAuthManagerV2();
  const identity = accounts.isIdentityCalibrated() ? accounts.getActiveIdentity() : null;
  return identity ? { userId: identity.userId, orgId: identity.orgId ?? '' } : undefined;
}

function initializeCollaborationRuntime(): CollaborationRuntime {
  const accounts = getAuthManagerV2();
  const gateway = getDeviceGateway();
  let report: StabilityReport | undefined;
  const log = createCollaborationProtocolLogger('Collaboration', (event, fields) => {
    void report?.('collaboration_protocol_event', { ...fields, event });
  });
  const { configuration, isBlocked } = readUsableConfiguration(log);
  const { gatewayNamespace } = configuration;
  const pushes = new SpacePushService(log);
  pushes.pushed.on((push) => {
    const isGone = push.type === 'space' && push.change === 'removed';
    if (isGone) getSpaceDrives().previews.revokeSpace(push.spaceId);
  });
  createPushAlignmentWatch({ power: getShell().power, findAccounts: () => accounts, pushes })();
  const startupOverride = collaborationDebugSettings.getStartupOverride();
  const current = new CollaborationRuntime({
    account: toCollaborationAccount(accounts),
    accounts,
    configuration,
    isBlocked,
    isFrozen: startupOverride !== undefined,
    isEnabled: isCollaborationSpaceEnabled,
    getDevSession: () => getSpaceDevSession(),
    getVerifiedScope: getVerifiedCollaborationScope,
    api: getSpaceApi(),
    gateway,
    channel: new SharedChannel({
      gateway,
      consumers: { [SPACES_CONSUMER]: { scope: 'office', streams: [SPACE_STREAM] } },
      getUserDataDirectory: getDeviceUserDataDir,
      getAuthRealm: () => accounts.getAuthRealm() ?? 'standard',
      getEnvironment: () =>
        `${getServiceEndpoints().getDeploymentEnvironment()}:${gatewayNamespace}`,
      log: createCategoryLogger('SharedChannel'),
    }),
    pushes,
    diagnostics: collaborationDiagnostics,
    diagnosticReaders: {
      readSelection: () => ({
        enabled: isCollaborationSpaceEnabled(),
        source: startupOverride ? 'environment' : 'profile',
      }),
      readBinding: () => AppProfile.policy.collaborationSpace.imConversationBinding(),
      readContracts: () => ({
        sync: syncPackage.getNodeSyncContractVersion(),
        channelSync: syncPackage.getNodeChannelSyncContractVersion(),
        reliability: syncPackage.getNodeReliabilityContractVersion(),
      }),
    },
    report: (eventName, fields) => report?.(eventName, fields) ?? Promise.resolve(),
    log,
  });
  report = createCollaborationStabilityReporter(accounts, () => current.isRunning);
  return current;
}

/** Without a gateway that can be trusted, the pages ask for changes instead of being told. */
function readUsableConfiguration(log: ProtocolLogger) {
  const configuration = readEffectiveCollaborationConfiguration(
    readCollaborationConfiguration(readGatewayDiscovery()),
    getSpaceDevSession(),
  );
  const { syncDiscovery } = configuration;
  try {
    requireSyncContract(syncPackage);
    if (syncDiscovery) validateCollaborationSyncDiscovery(syncDiscovery);
    return { configuration, isBlocked: false };
  } catch (error) {
    log.record('configuration.rejected', { code: errorCode(error) });
    return { configuration: { ...configuration, syncDiscovery: null }, isBlocked: true };
  }
}
