import { createChannelConfigFacet } from '../framework/configuration/config-facet.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
} from '../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../framework/plugins/define-channel-plugin.ts';
import { failedOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import { buildChannelData, buildReplyContextFromExt } from './inbound/channel-data.ts';
import { activeLogin } from './login/active-login.ts';
import type { RuntimeDeps, WhatsAppRuntime } from './runtime.ts';

interface Options extends Partial<Omit<RuntimeDeps, 'readConfig'>> {
  readConfig: () => ChannelConfig | undefined;
}

/** Connects a WhatsApp account to which this computer was linked with a QR code. The client is an add-on. */
export function createWhatsAppPlugin(options: Options): ChannelPluginDefinition {
  let running: WhatsAppRuntime | undefined;
  return defineChannelPlugin({
    id: 'whatsapp',
    capabilities: { chatTypes: ['direct', 'group'], proactiveMessaging: true },
    config: createChannelConfigFacet({
      isConfigured: ({ linked }) => linked === true,
      async cleanupBeforeDelete() {
        const { unlinkAccount } = await import('./login/unlink-account.ts');
        await unlinkAccount(options.readConfig());
        return { action: 'proceed' };
      },
    }),
    lifecycle: {
      async start(context) {
        const { startWhatsAppRuntime } = await import('./start-runtime.ts');
        const runtime = await startWhatsAppRuntime(context, options);
        running = runtime;
        const connection = {
          async stop() {
            if (running === runtime) running = undefined;
            await runtime?.stop();
          },
        };
        try {
          await runtime?.start();
        } catch (error) {
          await connection.stop();
          throw error;
        }
        return connection;
      },
    },
    ingress: { autoReply: 'always' },
    message: {
      capabilities: {
        content: {
          text: true,
          markdown: true,
          richText: false,
          media: ['image', 'audio', 'video', 'file'],
          semanticCards: ['tool-progress', 'auto-reply'],
        },
        live: { text: false, card: false },
        reply: { quote: false, thread: false },
        limits: {},
        toolProgress: 'append-summary',
      },
      adapter: {
        sendFinal: async (request) =>
          running?.send(request) ??
          failedOutcome('whatsapp_session_not_connected', 'WhatsApp session not connected'),
      },
    },
    security: { supportedAccessPolicies: ['pairing'], belongsToOnePerson: false },
    interaction: { cleanupTyping: (conversationId) => running?.stopTyping(conversationId) },
    buildChannelData,
    buildReplyContextFromExt,
    invalidateIdentity() {
      activeLogin.current?.cancelWhatsAppLogin();
      activeLogin.current?.takeEarlyMessages();
    },
  });
}
