import { createChannelConfigFacet } from '../../framework/configuration/config-facet.ts';
import type { ChannelPluginDefinition } from '../../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../../framework/plugins/define-channel-plugin.ts';
import type { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { failedOutcome } from '../../framework/platform-adapter/delivery-outcome.ts';
import type { WecomMcp } from '../mcp/wecom-mcp.ts';
import type { WecomBotRuntime } from './runtime.ts';

interface Options {
  /** Returns the real path of a file that may leave this computer, and throws for any other. */
  assertDeliverableFile?: typeof assertDeliverableFile;
  /** Returns the provider of WeCom's tools. */
  loadMcp?: () => Promise<WecomMcp>;
}

const notRunning = failedOutcome('channel_not_running', 'The WeCom bot is not running.');

/** Connects an intelligent robot of WeCom. */
export function createWecomBotPlugin({
  loadMcp = async () => (await import('../mcp/wecom-mcp.ts')).getWecomMcp(),
  ...options
}: Options = {}): ChannelPluginDefinition {
  let running: WecomBotRuntime | undefined;
  return defineChannelPlugin({
    id: 'wecom-bot',
    capabilities: { chatTypes: ['direct', 'group'], proactiveMessaging: true },
    config: createChannelConfigFacet({
      isConfigured: ({ botId, secret }) => Boolean(botId && secret),
    }),
    lifecycle: {
      async start(context) {
        const [{ WecomBotRuntime }, { trackingService }, files, mcp] = await Promise.all([
          import('./runtime.ts'),
          import('#main/lib/observability/tracking-service.ts'),
          import('../../framework/media/deliverable-files.ts'),
          loadMcp(),
        ]);
        context.signal.throwIfAborted();
        const track = trackingService.trackImmediate.bind(trackingService);
        const runtime = new WecomBotRuntime(context, {
          mcp,
          track: (event) => track(event),
          assertDeliverableFile: files.assertDeliverableFile,
          ...options,
        });
        running = runtime;
        return {
          async stop() {
            if (running === runtime) running = undefined;
            await runtime.stop();
          },
        };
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
          semanticCards: ['auto-reply'],
        },
        live: { text: true, card: false },
        reply: { quote: false, thread: false },
        limits: { minUpdateIntervalMs: 1000 },
        toolProgress: 'live-text',
      },
      adapter: {
        sendFinal: async (request) => running?.send(request) ?? notRunning,
        updateLive: async (request) => running?.updateLive(request) ?? notRunning,
      },
    },
    security: {
      supportedAccessPolicies: ['open'],
      belongsToOnePerson: false,
      // People of two companies can have the same id.
      resolveRobotId: ({ botId }) => (typeof botId === 'string' ? botId : undefined),
    },
    // The stream of an earlier message is closed, so a later answer goes to the conversation itself.
    buildReplyContextFromExt: ({ conversationType, imConversationId, fromId }) =>
      conversationType === 'group'
        ? { chatId: imConversationId, fromUserId: fromId }
        : { fromUserId: imConversationId },
  });
}
