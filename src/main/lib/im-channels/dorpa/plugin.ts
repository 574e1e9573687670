import { createChannelConfigFacet } from '../framework/configuration/config-facet.ts';
import type { ChannelPluginDefinition } from '../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../framework/plugins/define-channel-plugin.ts';
import { failedOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import type { TambloEndpoints } from '../tamblo/api/endpoints.ts';
import type { DorpaGateway } from './gateway/dorpa-gateway.ts';
import type { DorpaChannelRuntime } from './runtime/channel-runtime.ts';

interface Deps {
  loadGateway?: () => Promise<DorpaGateway>;
  /** Replaces the platform's addresses in tests. */
  endpoints?: TambloEndpoints;
}

const channelId = 'dorpa';

const loadCurrentGateway = async (): Promise<DorpaGateway> =>
  (await import('./gateway/current-gateway.ts')).getDorpaGateway();

/** Connects the robot that employees of the maker's organisation share. */
export function createDorpaChannel({
  loadGateway = loadCurrentGateway,
  endpoints,
}: Deps = {}): ChannelPluginDefinition {
  let running: DorpaChannelRuntime | undefined;
  let gateway: DorpaGateway | undefined;
  const notRunning = () => failedOutcome('channel_not_running', 'The channel is not connected.');
  return defineChannelPlugin({
    id: channelId,
    capabilities: { chatTypes: ['direct', 'group'], proactiveMessaging: true },
    config: createChannelConfigFacet({
      isConfigured: () => true,
      async cleanupBeforeDelete() {
        await (await loadGateway()).unbindFromGateway();
        return { action: 'proceed' };
      },
    }),
    lifecycle: {
      async start(context) {
        const { DorpaChannelRuntime: Runtime } = await import('./runtime/channel-runtime.ts');
        gateway = await loadGateway();
        const runtime = new Runtime({
          context,
          gateway,
          endpoints,
        });
        await runtime.start();
        running = runtime;
        return {
          stop() {
            if (running === runtime) running = undefined;
            runtime.stop();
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
        live: { text: false, card: true },
        reply: { quote: false, thread: false },
        limits: { minUpdateIntervalMs: 500 },
        toolProgress: 'live-text',
      },
      adapter: {
        sendFinal: async (request) => running?.send(request, 'send-final') ?? notRunning(),
        updateLive: async (request) => running?.send(request, 'update-live') ?? notRunning(),
        updatePermissionCard: async (card, result) => running?.updatePermissionCard(card, result),
      },
    },
    security: { supportedAccessPolicies: ['open'], belongsToOnePerson: false },
    buildReplyContextFromExt: ({ imConversationId, fromId }) => ({
      conversationId: imConversationId,
      senderStaffId: fromId ?? imConversationId,
      isDirect: true,
    }),
    // The gateway's session belongs to the account that leaves.
    invalidateIdentity: () => gateway?.forget(),
  });
}
