import { WEIXIN_EVENTS } from '#shared/tracking-events/channels-weixin.ts';
import { createChannelConfigFacet } from '../framework/configuration/config-facet.ts';
import type { ChannelPluginDefinition } from '../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../framework/plugins/define-channel-plugin.ts';
import type { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import { failedOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import { getWeixinEndpoints, type WeixinEndpoints } from './endpoints.ts';
import type { WeixinRuntime } from './runtime.ts';

interface Options {
  endpoints?: WeixinEndpoints;
  /** Returns the real path of a file that may leave this computer, and throws for any other. */
  assertDeliverableFile?: typeof assertDeliverableFile;
}

/** Connects a WeChat account that the user has logged in with a QR code. */
export function createWeixinPlugin(options: Options = {}): ChannelPluginDefinition {
  let running: WeixinRuntime | undefined;
  return defineChannelPlugin({
    id: 'weixin',
    capabilities: { chatTypes: ['direct'] },
    config: createChannelConfigFacet({ isConfigured: ({ botToken }) => Boolean(botToken) }),
    lifecycle: {
      async start(context) {
        const [{ WeixinRuntime }, { getApplicationVersion }, { trackingService }, files] =
          await Promise.all([
            import('./runtime.ts'),
            import('#main/lib/config/release.ts'),
            import('#main/lib/observability/tracking-service.ts'),
            import('../framework/media/deliverable-files.ts'),
          ]);
        context.signal.throwIfAborted();
        const runtime = new WeixinRuntime(context, {
          appVersion: getApplicationVersion(),
          endpoints: getWeixinEndpoints(),
          assertDeliverableFile: files.assertDeliverableFile,
          ...options,
          trackUnconfirmedSends: () =>
            trackingService.trackImmediate({ event_type: WEIXIN_EVENTS.DELIVERY_UNCONFIRMED }),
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
          markdown: false,
          richText: false,
          media: ['image', 'audio', 'video', 'file'],
          semanticCards: ['tool-progress'],
        },
        live: { text: false, card: false },
        reply: { quote: false, thread: false },
        limits: {},
        toolProgress: 'append-summary',
      },
      adapter: {
        sendFinal: async (request) =>
          running
            ? running.send(request)
            : failedOutcome('channel_not_running', 'The WeChat channel is not running.'),
      },
    },
    security: { supportedAccessPolicies: ['open'], belongsToOnePerson: true },
    interaction: {
      cleanupTyping: (userId) => running?.stopTyping(userId),
      resetConversationStreamState: (userId) => running?.startTyping(userId),
    },
    buildReplyContextFromExt: ({ channelData }) => ({ contextToken: channelData?.contextToken }),
  });
}
