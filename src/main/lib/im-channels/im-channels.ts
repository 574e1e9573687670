import { captureLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { registerResourceProvider } from '#main/lib/observability/resource-snapshot.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { watchNetworkReturn } from '#main/lib/network/network-return.ts';
import { onEffectiveProxyChanged } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError, errorCode, errorMessage, errorName, hasErrorCode } from '#shared/errors.ts';
import { t } from '#main/lib/desktop/language.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ImChannelAvailability } from './framework/availability/availability.ts';
import {
  imChannelAvailability,
  onAvailabilityChanged,
} from './framework/availability/current-availability.ts';
import { isTeamsForced } from './framework/configuration/channel-environment.ts';
import {
  channelStateRepository,
  identityChannelConfigRepository,
} from './framework/configuration/channel-storage.ts';
import {
  ensureSlackStartupConfig,
  ensureTeamsStartupConfig,
} from './framework/runtime/startup-configs.ts';
import { ChannelIdentityActivation } from './framework/runtime/identity-activation.ts';
import { channelChanges, loadedChannels } from './framework/identity/loaded-channels.ts';
import { bindAsyncChatIdentityCallback } from './framework/identity/paused-identity.ts';
import { ChannelRegistrations } from './framework/configuration/registrations.ts';
import { getApplicationEnvironment } from './framework/inbound/application-environment.ts';
import {
  createInboundServices,
  type InboundServices,
} from './framework/inbound/inbound-services.ts';
import { createChannelMediaDirectory } from './framework/media/channel-media.ts';
import { MediaCleanupScheduler } from './framework/media/cleanup-scheduler.ts';
import { ChannelMediaStore } from './framework/media/media-cleanup.ts';
import { builtinPlugins } from './builtin-plugins.ts';
import { ChannelPluginRegistry } from './framework/plugins/channel-plugin-registry.ts';
import { type ProfileChannel, ProfileChannels } from './framework/runtime/profile-channels.ts';
import { ChannelFacade } from './framework/runtime/channel-facade.ts';
import { ChannelManager } from './framework/runtime/channel-manager.ts';
import { createReplies, type Replies } from './replies/create-replies.ts';

const log = createCategoryLogger('ImChannels');

const encryptionFailures = [
  'IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE',
  'IDENTITY_CONNECTOR_ENCRYPTION_UNAVAILABLE',
] as const;

/** A customer's package lists its own channels here. */
const packagedChannels: readonly ProfileChannel[] = [];

/** The services of the chat platforms. */
export class ImChannels {
  readonly availability: ImChannelAvailability = imChannelAvailability;
  readonly registrations = new ChannelRegistrations({
    configs: identityChannelConfigRepository,
    now: Date.now,
  });
  readonly channelManager = createChannelManager(this);
  readonly facade = new ChannelFacade({ manager: this.channelManager });
  readonly profileChannels = new ProfileChannels({
    listChannels: () => (AppProfile.isCustomerProfile ? packagedChannels : []),
    manager: this.channelManager,
    createLogger: createCategoryLogger,
    log,
  });
  readonly media = new ChannelMediaStore({ getRoot: getMediaRoot, now: Date.now, log });
  #inbound: InboundServices | undefined;
  #replies: Replies | undefined;

  /** Handles the messages of the platforms. */
  get inbound(): InboundServices {
    return (this.#inbound ??= createInboundServices(
      {
        channels: this.channelManager,
        tryIntercept: (message) => this.imPermissionBridge.tryIntercept(message),
        log,
      },
      getApplicationEnvironment(),
    ));
  }

  /** Sends the agent's answers. */
  get replies(): Replies {
    return (this.#replies ??= createReplies({
      channels: this.channelManager,
      stateOf: (channelId) => this.channelManager.getState(channelId),
      appendImDeliveryNotice: (notice) => this.inbound.chats.appendImDeliveryNotice(notice),
    }));
  }

  get pairingManager(): InboundServices['pairingManager'] {
    return this.inbound.pairingManager;
  }

  get replyDispatcher(): Replies['replyDispatcher'] {
    return this.replies.replyDispatcher;
  }

  get imPermissionBridge(): Replies['imPermissionBridge'] {
    return this.replies.imPermissionBridge;
  }
}

let channels: ImChannels | undefined;

/** Returns the services. The first call also starts the channels of the identity that is active. */
export function getImChannels(): ImChannels {
  return (channels ??= initChannels());
}

function initChannels(): ImChannels {
  const created = new ImChannels();
  registerResourceProvider('channelReplies', () => created.replyDispatcher.getDiagnostics());
  for (const createPlugin of builtinPlugins) created.channelManager.register(createPlugin(created));
  created.profileChannels.registerProfileChannels();
  const activation = createIdentityActivation(created);
  loadedChannels.current = activation;
  const { activeScope } = loadedChannels;
  if (activeScope) {
    activation.activate(activeScope).catch((error: unknown) => {
      log.warn('Failed to start IM Channels', { error: errorMessage(error) });
    });
  }
  return created;
}

function createChannelManager(services: ImChannels): ChannelManager {
  return new ChannelManager({
    plugins: new ChannelPluginRegistry({ log }),
    configs: identityChannelConfigRepository,
    states: channelStateRepository,
    getUnavailableReason(channelId) {
      const reason = imChannelAvailability.getIMChannelUnavailableReason(channelId);
      return reason && t(`channels.unavailable.${reason}`);
    },
    describeFailure,
    host: {
      handleInboundEnvelope: (envelope) => services.inbound.handleInboundEnvelope(envelope),
      handleCardPress: (channelId, press) =>
        services.imPermissionBridge.handleCardCallback(channelId, press),
      createMediaDirectory: (channelId, { identityKey }) =>
        createChannelMediaDirectory(pathManager.getChannelAuthRoot(identityKey), channelId),
      fetch: getNetworkRuntime().getFetch(),
      createLogger: createCategoryLogger,
    },
    onChanged: (channelId) => channelChanges.emit(channelId),
    now: Date.now,
    random: Math.random,
    log,
  });
}

function createIdentityActivation(services: ImChannels): ChannelIdentityActivation {
  const { channelManager, registrations, profileChannels, media } = services;
  const scheduler = new MediaCleanupScheduler({
    media,
    captureScope: captureLocalIdentityScope,
    log,
  });
  return new ChannelIdentityActivation({
    channelManager,
    whenBusinessAvailable: () => businessAdmission.whenTaskExecutionAvailable(),
    async prepareConfigs() {
      services.inbound.bindings.loadBindingsFromDb();
      await Promise.all([
        ensureTeamsStartupConfig(channelManager, isTeamsForced()),
        ensureSlackStartupConfig(channelManager),
        profileChannels.ensureProfileChannelDefaultConfigs(),
      ]);
    },
    startCompanions() {
      scheduler.startMediaCleanupScheduler();
      const disposals = [
        services.inbound.start(),
        services.replies.start(),
        followPolicies(channelManager),
        ...followNetwork(channelManager),
        () => scheduler.stopMediaCleanupScheduler(),
      ];
      getChatSessions().queue.resumeUnattendedInputs({ fromChannels: true });
      return () => disposeAll(disposals);
    },
    invalidations: [
      () => services.inbound.invalidateForIdentitySwitch(),
      () => registrations.invalidateAll(),
      () => services.replyDispatcher.invalidateForIdentitySwitch(),
    ],
    log,
  });
}

/** Platforms describe their failures for the user. Other errors are only for the log. */
function describeFailure(error: unknown): string {
  if (hasErrorCode(error, ...encryptionFailures)) return t('channels.failure.encryption');
  const isDescribed =
    error instanceof CodedError
      ? error.message !== error.code
      : errorName(error) === 'Error' && errorCode(error) === undefined;
  return isDescribed ? errorMessage(error) : t('channels.failure.start');
}

/** Stops and starts the identity's channels as the organisation's policies change. */
function followPolicies(manager: ChannelManager): Dispose {
  const reconcile = bindAsyncChatIdentityCallback(
    requireChatIdentityScope(),
    (isCurrent?: () => boolean) => manager.reconcileWithPolicy(isCurrent),
  );
  return onAvailabilityChanged((isCurrent) => {
    reconcile(isCurrent).catch((error: unknown) => {
      const data = { error: errorMessage(error) };
      log.warn('Failed to apply a policy to the running channels', data);
    });
  });
}

function followNetwork(manager: ChannelManager): Dispose[] {
  const onReturn = (): void => manager.reconnectEarly();
  return [
    onEffectiveProxyChanged(onReturn),
    watchNetworkReturn({ isNeeded: () => manager.hasFailedChannels(), onReturn }),
  ];
}

function getMediaRoot(): string {
  return pathManager.getChannelAuthRoot(captureLocalIdentityScope().identityKey);
}
