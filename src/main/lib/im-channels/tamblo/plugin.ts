import { createChannelConfigFacet } from '../framework/configuration/config-facet.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
  StoredChannelContext,
} from '../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../framework/plugins/define-channel-plugin.ts';
import { failedOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import type { DeliveryOutcome, ReplyContext } from '../framework/plugins/reply-records.ts';
import type { TambloChannelRuntime } from './runtime/channel-runtime.ts';

/** The open edition, the international one, and the robot of the user's organisation. */
export type TambloChannelId = 'tamblo' | 'tamblo-global' | 'corp-tamblo';

interface Options {
  /** Returns the channel's current settings. */
  readConfig?: (channelId: string) => ChannelConfig | undefined;
}

/** Connects a robot of a Tamblo application. */
export function createTambloPlugin(
  id: TambloChannelId,
  { readConfig }: Options = {},
): ChannelPluginDefinition {
  let running: TambloChannelRuntime | undefined;
  const withRuntime = async (
    work: (runtime: TambloChannelRuntime) => Promise<DeliveryOutcome>,
  ): Promise<DeliveryOutcome> =>
    running
      ? work(running)
      : failedOutcome('channel_not_running', 'The Tamblo channel is not running.');

  return defineChannelPlugin({
    id,
    capabilities: { chatTypes: ['direct', 'group'], proactiveMessaging: true },
    config: createChannelConfigFacet({
      isConfigured: ({ clientId, clientSecret }) => Boolean(clientId && clientSecret),
    }),
    lifecycle: {
      async start(context) {
        const { createTambloChannelRuntime } = await import('./runtime/start.ts');
        context.signal.throwIfAborted();
        const { runtime, stop } = await createTambloChannelRuntime(
          context,
          readConfig && (() => readConfig(id)),
        );
        running = runtime;
        return {
          async stop() {
            if (running === runtime) running = undefined;
            await stop();
          },
        };
      },
    },
    ingress: { autoReply: 'queued' },
    message: {
      capabilities: {
        content: {
          text: true,
          markdown: true,
          richText: true,
          media: ['image', 'audio', 'video', 'file'],
          semanticCards: ['tool-progress', 'permission'],
        },
        live: { text: true, card: true },
        reply: { quote: false, thread: false },
        limits: { minUpdateIntervalMs: 500 },
        toolProgress: 'live-text',
      },
      embedsLocalImages: true,
      adapter: {
        sendFinal: (request) => withRuntime((runtime) => runtime.send(request, 'send-final')),
        updateLive: (request) => withRuntime((runtime) => runtime.send(request, 'update-live')),
        updatePermissionCard: async (card, result) => running?.updatePermissionCard(card, result),
      },
    },
    security: {
      supportedAccessPolicies: ['open', 'pairing'],
      belongsToOnePerson: false,
      resolveRobotId: ({ clientId }) => (typeof clientId === 'string' ? clientId : undefined),
    },
    buildReplyContextFromExt,
  });
}

/** The webhook of an old message is missing, so messages go out as the robot's own. */
function buildReplyContextFromExt({
  imConversationId: conversationId,
  conversationType = 'direct',
  fromId: senderId,
  channelData = {},
}: StoredChannelContext): ReplyContext {
  const { senderStaffId, senderNick, robotCode } = channelData;
  const isDirect = conversationType === 'direct';
  return { conversationId, senderId, senderStaffId, senderNick, isDirect, robotCode };
}
