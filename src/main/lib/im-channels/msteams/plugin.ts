import { errorMessage } from '#shared/errors.ts';
import { toTrimmedText } from '#shared/json.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { teamsGate } from '../framework/availability/teams-gate.ts';
import { createChannelConfigFacet } from '../framework/configuration/config-facet.ts';
import { looksLikePairingCode } from '../framework/pairing/pairing-codes.ts';
import { PlatformMessaging } from '../framework/platform-adapter/platform-messaging.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
} from '../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../framework/plugins/define-channel-plugin.ts';
import { checkLegacyAdmission } from './admission.ts';
import {
  buildChannelData,
  buildReplyContextFromExt,
  formatChatName,
  resolveBindingKey,
  resolveBindingKeyCandidatesFromExt,
} from './conversations.ts';
import type { OngoingRequests, TeamsRuntime, TeamsRuntimeOptions } from './teams-runtime.ts';

/** Connects a bot that the user has registered for Microsoft Teams, through the product's gateway. */
export function createTeamsPlugin(
  options: TeamsRuntimeOptions & { readConfig: () => ChannelConfig | undefined },
): ChannelPluginDefinition {
  let running: TeamsRuntime | undefined;
  const ongoing: OngoingRequests = { cards: new Map(), offers: new Map() };
  const forgetOngoing = (): void => {
    for (const kept of Object.values(ongoing)) kept.clear();
  };
  const messaging = new PlatformMessaging({
    channelId: 'msteams',
    streaming: true,
    progressUpdates: true,
    media: true,
    markdown: true,
    permissionCards: true,
  });
  return defineChannelPlugin({
    id: 'msteams',
    capabilities: { chatTypes: ['direct', 'group'], proactiveMessaging: true },
    config: createChannelConfigFacet({
      isConfigured: ({ appId, credentialTenantId, tenantId }) =>
        Boolean(
          toTrimmedText(appId) && (toTrimmedText(credentialTenantId) || toTrimmedText(tenantId)),
        ),
      isRemoteGateOpen: () => teamsGate.get(),
      cleanupBeforeDelete: () => cleanupBeforeDelete(options.readConfig()),
    }),
    lifecycle: {
      async start(context) {
        const [{ TeamsRuntime }, { explainStartFailure }] = await Promise.all([
          import('./teams-runtime.ts'),
          import('./start-failure.ts'),
        ]);
        let runtime: TeamsRuntime;
        try {
          runtime = await TeamsRuntime.start(context, options, ongoing);
        } catch (error) {
          context.signal.throwIfAborted();
          const { message, needsUser } = explainStartFailure(error);
          context.report('failed', message, { needsUser });
          return { stop() {} };
        }
        running = runtime;
        const disconnect = messaging.connect(runtime);
        return {
          async stop(reason) {
            disconnect();
            // The user can also ask for a new connection.
            if (reason !== 'reconnect' && reason !== 'user') forgetOngoing();
            if (running === runtime) running = undefined;
            await runtime.stop();
          },
        };
      },
    },
    ingress: { autoReply: 'queued' },
    conversation: { formatChatName },
    message: messaging,
    security: {
      supportedAccessPolicies: ['pairing'],
      belongsToOnePerson: false,
      resolveBindingKey,
      resolveBindingKeyCandidatesFromStored: resolveBindingKeyCandidatesFromExt,
      resolveRobotId: ({ appId }) => toTrimmedText(appId) || undefined,
    },
    buildChannelData,
    buildReplyContextFromExt,
    checkLegacyAdmission: (input) =>
      checkLegacyAdmission(input, {
        looksLikePairingCode,
        takeHistory: (conversationId) => running?.history.takeReminder(conversationId),
      }),
    invalidateIdentity: forgetOngoing,
    beforeRemovePairing: forgetPairing,
  });
}

/** Ends a pairing in the gateway too. */
const forgetPairing: ChannelPluginDefinition['beforeRemovePairing'] = async (input) => {
  const [{ createGatewayApi }, { beforeRemovePairing }, { getMachineId }] = await Promise.all([
    import('./gateway/current-gateway.ts'),
    import('./pairing-removal.ts'),
    import('#main/lib/observability/machine-id.ts'),
  ]);
  return beforeRemovePairing(input, createGatewayApi(input.config), getMachineId());
};

/** Makes the gateway forget the bot and deletes its password. A failure does not keep the settings. */
async function cleanupBeforeDelete(config: ChannelConfig = {}): Promise<{ action: 'proceed' }> {
  const [{ deleteTeamsBotPassword }, { createGatewayApi }, { getMachineId }] = await Promise.all([
    import('../credentials/channel-credentials.ts'),
    import('./gateway/current-gateway.ts'),
    import('#main/lib/observability/machine-id.ts'),
  ]);
  const log = createCategoryLogger('IM');
  try {
    const api = createGatewayApi(config);
    const { appId: botAppId, credentialTenantId, tenantId } = config;
    const bot = { botAppId, tenantId: credentialTenantId ?? tenantId, instanceId: getMachineId() };
    await api.cleanupTeamsConfigFromGateway(bot, await api.openSession());
  } catch (error) {
    const message = 'Failed to remove the Teams bot from the gateway (ignored)';
    log.warn(message, { error: errorMessage(error) });
  }
  try {
    await deleteTeamsBotPassword();
  } catch (error) {
    const message = 'Failed to delete teams bot password during config cleanup (ignored)';
    log.warn(message, { error: errorMessage(error) });
  }
  return { action: 'proceed' };
}
