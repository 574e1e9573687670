import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createChannelConfigFacet } from '../framework/configuration/config-facet.ts';
import type { ChannelPluginDefinition } from '../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../framework/plugins/define-channel-plugin.ts';
import { failedOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import { type FeishuAddresses, type FeishuBrand, getFeishuAddresses } from './api/addresses.ts';
import { readFeishuConfig } from './channel-config.ts';
import type { FeishuChannelRuntime, ReplyGuards } from './channel-runtime.ts';

interface Deps extends ReplyGuards {
  getAddresses?: (brand: FeishuBrand) => FeishuAddresses;
}

/** The platform allows ten updates of a card in a second. */
const minUpdateIntervalMs = 500;

/** Creates the channel of a brand. */
export function createFeishuPlugin(
  brand: FeishuBrand,
  { getAddresses = getFeishuAddresses, ...guards }: Deps = {},
): ChannelPluginDefinition {
  let running: { runtime: FeishuChannelRuntime; log: CategoryLogger } | undefined;
  const notRunning = () => failedOutcome('channel_not_running', 'The channel is not connected.');
  return defineChannelPlugin({
    id: brand,
    capabilities: { chatTypes: ['direct', 'group'], proactiveMessaging: true },
    config: createChannelConfigFacet({
      isConfigured(config) {
        const { appId, appSecret } = readFeishuConfig(config);
        return appId !== '' && appSecret !== '';
      },
    }),
    lifecycle: {
      async start(context) {
        const { FeishuChannelRuntime: Runtime } = await import('./channel-runtime.ts');
        const runtime = new Runtime({ ...guards, context, brand, addresses: getAddresses(brand) });
        const started = { runtime, log: context.log };
        const stop = async (): Promise<void> => {
          if (running === started) running = undefined;
          await runtime.stop();
        };
        running = started;
        try {
          await runtime.start();
        } catch (error) {
          await stop();
          throw error;
        }
        return { stop };
      },
    },
    ingress: { autoReply: 'always' },
    message: {
      capabilities: {
        content: {
          text: true,
          markdown: true,
          richText: true,
          media: ['image', 'audio', 'video', 'file'],
          semanticCards: ['tool-progress', 'permission', 'auto-reply'],
        },
        live: { text: false, card: true },
        reply: { quote: true, thread: false },
        limits: { minUpdateIntervalMs },
        toolProgress: 'live-text',
      },
      adapter: {
        sendFinal: async (request) => running?.runtime.replies.sendFinal(request) ?? notRunning(),
        updateLive: async (request) => running?.runtime.replies.updateLive(request) ?? notRunning(),
        updatePermissionCard: async (card, result) =>
          running?.runtime.permissionCards.updatePermissionCard(card, result),
      },
    },
    security: {
      supportedAccessPolicies: ['open', 'pairing'],
      belongsToOnePerson: false,
      resolveRobotId: (config) => readFeishuConfig(config).appId || undefined,
    },
    interaction: {
      async cleanupTyping(conversationId) {
        try {
          await running?.runtime.cleanupTyping(conversationId);
        } catch (error) {
          running?.log.warn('Failed to remove typing reaction', errorMessage(error));
        }
      },
      resetConversationStreamState: (...conversation) =>
        running?.runtime.resetConversationStreamState(...conversation),
    },
    buildReplyContextFromExt: ({ imConversationId }) => ({ chatId: imConversationId }),
  });
}
