import { cutText } from '#shared/cut-text.ts';
import { isRecord } from '#shared/json.ts';
import { getTypedText } from '../framework/plugins/inbound-envelope.ts';
import type { BindingKey, StoredChannelContext } from '../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../framework/plugins/inbound-message.ts';

const maxTopicLength = 60;

/** Where a reply goes. */
export interface SlackReplyContext extends Record<string, unknown> {
  teamId: string;
  channelId: string;
  /** The thread to answer in. */
  threadTs?: string;
  /** The message that asked. It carries the reactions. */
  messageTs?: string;
  /** The bot's first response to a slash command, which opened the thread. */
  initialResponseTs?: string;
}

/** What a chat keeps of its conversation on Slack. */
interface StoredSlackData {
  teamId?: string;
  slackChannelId?: string;
  threadTs?: string;
}

/** In a channel, each thread is a conversation of its own. */
export function buildConversationId(teamId: string, channelId: string, threadTs?: string): string {
  const channel = `slack:${teamId}:channel:${channelId}`;
  return threadTs ? `${channel}:thread:${threadTs}` : channel;
}

export function readChannelId(conversationId: string): string {
  return conversationId.split(':')[3] ?? '';
}

/**
 * Direct messages between two or more people are one conversation, whatever their threads. Without the type, which
 * Slack does not always name, the id decides.
 */
export function isDirectChannel(channelId: string, type?: unknown): boolean {
  return type === undefined ? /^[DM]/.test(channelId) : type === 'im' || type === 'mpim';
}

/** Recognises the direct messages of a group, whose ids look like those of channels. */
export function readChannelType(name: string): 'mpim' | undefined {
  return name.startsWith('mpdm-') ? 'mpim' : undefined;
}

/** Returns undefined if the context is not one of Slack's. */
export function readReplyContext(context: unknown): SlackReplyContext | undefined {
  if (!isRecord(context)) return undefined;
  const { teamId, channelId } = context;
  return typeof teamId === 'string' && typeof channelId === 'string'
    ? (context as SlackReplyContext)
    : undefined;
}

export function readStoredData({ channelData }: StoredChannelContext): StoredSlackData {
  const data = channelData?.slack;
  return isRecord(data) ? data : {};
}

/** Adds the topic to the channel's name, because a channel has many threads. */
export function formatChatName(message: InboundMessage): string | undefined {
  const { conversationType, conversationName, replyContext } = message;
  const { threadTs, messageTs, initialResponseTs } = readReplyContext(replyContext) ?? {};
  const hasOpenedThread = threadTs === messageTs || threadTs === initialResponseTs;
  const [topic] = getTypedText(message).split('\n');
  if (conversationType !== 'group' || !threadTs || !hasOpenedThread || !topic) return undefined;
  return `${conversationName ?? message.sender.name}: ${cutText(topic, maxTopicLength)}`;
}

/** Pairs whole channels, so that a new thread needs no approval. */
export function resolveBindingKey(message: InboundMessage): BindingKey | undefined {
  const context = readReplyContext(message.replyContext);
  if (message.conversationType !== 'group' || !context) return undefined;
  return channelKey(context.teamId, context.channelId);
}

export function resolveStoredBindingKeys(stored: StoredChannelContext): BindingKey[] {
  const { teamId, slackChannelId } = readStoredData(stored);
  if (stored.conversationType !== 'group' || !teamId || !slackChannelId) return [];
  return [channelKey(teamId, slackChannelId)];
}

function channelKey(teamId: string, channelId: string): BindingKey {
  return { bindingKey: buildConversationId(teamId, channelId), kind: 'conversationId' };
}
