import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { provideImChannelServices } from '#main/lib/app-connectors/self-control/families/channels/provided-services.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { imChannelAvailability } from './framework/availability/current-availability.ts';
import { followChannelPolicies } from './framework/availability/policy-feeds.ts';
import { isTeamsForced } from './framework/configuration/channel-environment.ts';
import { identityChannelConfigRepository } from './framework/configuration/channel-storage.ts';
import { hasEnabledChannel } from './framework/configuration/enabled-channels.ts';
import { IdentityConnectorLifecycle } from './framework/identity/connector-lifecycle.ts';
import { loadedChannels } from './framework/identity/loaded-channels.ts';
import { guardImChats } from './framework/sessions/chat-operation-policy.ts';

/**
 * Runs the chat platforms of each identity that becomes active. Their code loads with the first channel that is
 * enabled, or that the user sets up.
 */
export function startImChannels(): AsyncDispose {
  const log = createCategoryLogger('ImChannels');
  /** Answers in the window alone what somebody wrote before the last channel was switched off. */
  const resumeMessages = (): void =>
    getChatSessions().queue.resumeUnattendedInputs({ fromChannels: true });
  const lifecycle = new IdentityConnectorLifecycle({
    clearProjection() {
      loadedChannels.activeScope = undefined;
      loadedChannels.current?.invalidateIdentityProjection();
    },
    deactivate: async () => loadedChannels.current?.stopChannelIdentityRuntimes(),
    async activate(scope) {
      loadedChannels.activeScope = scope;
      const isNeeded =
        isTeamsForced() ||
        hasEnabledChannel(identityChannelConfigRepository, scope.identityKey, log);
      if (loadedChannels.current) await loadedChannels.current.activate(scope);
      else if (isNeeded) (await import('./im-channels.ts')).getImChannels();
      else runWithChatIdentityScope(scope, resumeMessages);
    },
  });
  const stopPolicies = followChannelPolicies();
  // Chats remain when their channel does not, so the guard does not wait for the channels' code.
  const stopGuarding = guardImChats(getChatSessions().extensions, {
    isChannelAllowed: (channelId) =>
      imChannelAvailability.getIMChannelUnavailableReason(channelId) === undefined,
    log,
  });
  const stopFollowing = followIdentity({
    accounts: getAuthManagerV2(),
    async activate(scope, ending) {
      ending.add(() => lifecycle.update(null));
      await lifecycle.update(scope);
    },
    // While the sign-in recovers, the connections stay, and messages wait.
    onResumed: () => loadedChannels.current?.reconnectEarly(),
    log,
  });
  const stopWatchingPower = getShell().power.onResumed(() =>
    loadedChannels.current?.reconnectEarly(),
  );
  const withdrawServices = provideImChannelServices(async () =>
    (await import('./self-control-services.ts')).createSelfControlServices(),
  );
  return async () => {
    withdrawServices();
    stopWatchingPower();
    stopGuarding();
    stopPolicies();
    await stopFollowing();
  };
}
