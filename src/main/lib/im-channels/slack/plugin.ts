import { createChannelConfigFacet } from '../framework/configuration/config-facet.ts';
import { PlatformMessaging } from '../framework/platform-adapter/platform-messaging.ts';
import type {
  ChannelPluginDefinition,
  StoredChannelContext,
} from '../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../framework/plugins/define-channel-plugin.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  formatChatName,
  readReplyContext,
  readStoredData,
  resolveBindingKey,
  resolveStoredBindingKeys,
  type SlackReplyContext,
} from './conversations.ts';
import type { OngoingReplies, SlackRuntime, SlackRuntimeOptions } from './slack-runtime.ts';

const isText = (value: unknown): boolean => typeof value === 'string' && value.trim() !== '';

/** Connects a Slack workspace, in which the user has installed an app of their own for the agent. */
export function createSlackPlugin(options: SlackRuntimeOptions = {}): ChannelPluginDefinition {
  let running: SlackRuntime | undefined;
  const ongoing: OngoingReplies = {
    replies: new Map(),
    marked: new Map(),
    cards: new Map(),
    uncertainCards: new Set(),
    chosen: new Map(),
  };
  const messaging = new PlatformMessaging({
    channelId: 'slack',
    streaming: true,
    progressUpdates: true,
    media: true,
    markdown: true,
    permissionCards: true,
  });
  return defineChannelPlugin({
    id: 'slack',
    capabilities: { chatTypes: ['direct', 'group'], proactiveMessaging: true },
    config: createChannelConfigFacet({
      isConfigured: ({ teamId, botUserId, botId }) => [teamId, botUserId, botId].every(isText),
      cleanupBeforeDelete: cleanupBeforeConfigDelete,
    }),
    lifecycle: {
      async start(context) {
        const { SlackRuntime: Runtime } = await import('./slack-runtime.ts');
        const runtime = await Runtime.start(context, options, ongoing);
        const disconnect = messaging.connect(runtime);
        running = runtime;
        return {
          async stop(reason) {
            disconnect();
            if (running === runtime) running = undefined;
            await runtime.stop(reason);
          },
        };
      },
    },
    ingress: { autoReply: 'queued' },
    conversation: { formatChatName },
    message: messaging,
    security: {
      supportedAccessPolicies: ['pairing', 'open'],
      belongsToOnePerson: false,
      resolveBindingKey,
      resolveBindingKeyCandidatesFromStored: resolveStoredBindingKeys,
      resolveRobotId: ({ botId }) => (isText(botId) ? String(botId as string) : undefined),
    },
    interaction: {
      resetConversationStreamState: (...conversation) =>
        running?.resetConversationStreamState(...conversation),
    },
    buildChannelData({ replyContext }) {
      const context = readReplyContext(replyContext);
      if (!context) return undefined;
      const { teamId, channelId: slackChannelId, threadTs } = context;
      return { key: 'slack', data: { teamId, slackChannelId, threadTs } };
    },
    buildReplyContextFromExt,
    invalidateIdentity() {
      for (const kept of Object.values(ongoing)) kept.clear();
    },
  });
}

/** Returns the way to a conversation again, if the chat has kept it. */
export function buildReplyContextFromExt(
  stored: StoredChannelContext,
): SlackReplyContext | undefined {
  if (stored.channelPlatform !== 'slack') return undefined;
  const { teamId, slackChannelId: channelId, threadTs } = readStoredData(stored);
  if (teamId && channelId) return { teamId, channelId, ...(threadTs && { threadTs }) };
  createCategoryLogger('IM').warn(
    'Slack reply context unavailable: missing teamId / slackChannelId in ChatExt',
  );
  return undefined;
}

/** Deletes both tokens. A failure does not keep the settings. */
export async function cleanupBeforeConfigDelete(): Promise<{ action: 'proceed' }> {
  const { deleteToken } = await import('../credentials/channel-credentials.ts');
  for (const name of ['bot', 'app'] as const) {
    try {
      await deleteToken(name);
    } catch (error) {
      const message = `Failed to delete slack ${name} token during config cleanup (ignored)`;
      createCategoryLogger('IM').warn(message, { error: errorMessage(error) });
    }
  }
  return { action: 'proceed' };
}
