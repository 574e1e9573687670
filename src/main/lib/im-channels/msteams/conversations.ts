import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, toTrimmedText } from '#shared/json.ts';
import type { BindingKey, StoredChannelContext } from '../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../framework/plugins/inbound-message.ts';
import { resolveTeamsChannelKey } from '../framework/sessions/teams-channel-key.ts';
import type { ConversationReference } from './gateway/frames.ts';
import type { TeamsActivity, TeamsContext } from './inbound/activity.ts';

export type TeamsConversationType = 'personal' | 'groupChat' | 'channel';

/** What a reply needs. */
export interface TeamsReplyContext extends Record<string, unknown> {
  reference: ConversationReference;
  /** The activity that is answered. */
  inboundActivityId?: string;
  senderAadObjectId?: string;
  teamId?: string;
  channelId?: string;
  channelMembershipType?: string;
  teamsConversationType?: TeamsConversationType;
  isGroup?: boolean;
}

type StoredTeamsData = Partial<TeamsReplyContext>;

const contextFields = [
  'tenantId',
  'teamId',
  'channelId',
  'channelMembershipType',
  'channelName',
  'channelWebUrl',
  'threadId',
  'threadRootMessageId',
  'threadNo',
  'replyToId',
  'rawConversationId',
  'teamsConversationType',
] as const;

const log = createCategoryLogger('IM');

export function getTeamsConversationType({
  context,
  conversation,
}: Pick<TeamsActivity, 'context' | 'conversation'>): TeamsConversationType {
  const { conversationType: type } = conversation;
  return (
    context.teamsConversationType ??
    (type === 'channel' || type === 'groupChat' ? type : 'personal')
  );
}

/** Returns the id under which the conversation's chat is kept. Each thread of a channel is a conversation. */
export function buildTeamsSessionConversationId(
  activity: Pick<TeamsActivity, 'context' | 'conversation'>,
): string {
  const { context, conversation } = activity;
  const type = getTeamsConversationType(activity);
  if (type === 'personal') return conversation.id;
  const raw = withoutMessageId(context.rawConversationId ?? '');
  const own = raw || withoutMessageId(conversation.id);
  if (type === 'groupChat') return own;
  const base = context.channelId || own;
  return context.threadRootMessageId ? `${base}::thread=${context.threadRootMessageId}` : base;
}

/** Only the channels of a team have a key of their own. */
export const resolveBindingKey: (message: InboundMessage) => BindingKey | undefined =
  resolveTeamsChannelKey;

/** Returns the keys under which a group conversation can have been paired. */
export function resolveBindingKeyCandidatesFromExt(stored: StoredChannelContext): BindingKey[] {
  const { channelPlatform, conversationType, imConversationId: id, fromId } = stored;
  if (channelPlatform !== 'msteams' || conversationType !== 'group') return [];
  const key = resolveTeamsChannelKey({
    channelId: channelPlatform,
    conversationId: id,
    conversationType,
    context: readStoredTeamsData(stored),
  });
  if (key) return [key];
  const channelId = stripSuffixes(id);
  if (channelId.includes('@thread.tacv2')) return [{ bindingKey: channelId, kind: 'channelId' }];
  if (!fromId || !id || id.endsWith(`::${fromId}`)) return [];
  return [{ bindingKey: `${id}::${fromId}`, kind: 'conversationId' }];
}

/** Returns the name for the conversation's chat. */
export function formatChatName(message: InboundMessage): string | undefined {
  if (message.channelId !== 'msteams') return undefined;
  const { conversationName, sender, context = {} } = message;
  const { teamsConversationType, channelName, threadNo } = context as TeamsContext;
  switch (teamsConversationType) {
    case 'personal':
      return sender.name || 'Unknown';
    case 'groupChat':
      return conversationName || 'Teams group';
    case 'channel': {
      const name = channelName || conversationName || 'Teams channel';
      return threadNo === undefined ? name : `${name}-${threadNo}`;
    }
    case undefined:
      return conversationName || sender.name || 'IM conversation';
  }
}

/** Returns what the chat keeps, so that the agent can write to the conversation later. */
export function buildChannelData(
  message: InboundMessage,
): { key: string; data: Record<string, unknown> } | undefined {
  const reply = readReplyContext(message.replyContext);
  if (message.channelId !== 'msteams' || !reply) return undefined;
  const { reference, inboundActivityId, senderAadObjectId } = reply;
  const facts = contextFields.map((field) => [field, message.context?.[field]]);
  return {
    key: 'teams',
    data: {
      reference,
      inboundActivityId,
      senderAadObjectId,
      serviceUrl: reference.serviceUrl,
      conversationType: message.conversationType,
      ...(Object.fromEntries(facts) as Record<string, unknown>),
      lastUpdatedAt: Date.now(),
    },
  };
}

/** Returns the way to a stored conversation again, or undefined if it is not known completely. */
export function buildReplyContextFromExt(
  stored: StoredChannelContext,
): TeamsReplyContext | undefined {
  if (stored.channelPlatform !== 'msteams') return undefined;
  const data = readStoredTeamsData(stored);
  const { reference } = data;
  if (!isRecord(reference)) {
    log.warn('Teams reply context unavailable: missing reference in StoredChannelContext', {
      imConversationId: stored.imConversationId,
    });
    return undefined;
  }
  const { conversation, bot, serviceUrl } = reference;
  const conversationId = isRecord(conversation) && toTrimmedText(conversation.id);
  if (!serviceUrl || !conversationId || !isRecord(bot) || !bot.id) {
    log.warn('Teams reply context incomplete: missing serviceUrl/conversation/bot');
    return undefined;
  }
  const { inboundActivityId, senderAadObjectId, teamId, channelId, channelMembershipType } = data;
  const isGroup = stored.conversationType === 'group';
  const derived = isGroup ? (teamId ? 'channel' : 'groupChat') : 'personal';
  return {
    conversationId,
    reference,
    isGroup,
    inboundActivityId,
    senderAadObjectId,
    teamId,
    channelId,
    channelMembershipType,
    teamsConversationType: data.teamsConversationType ?? derived,
  };
}

export function readReplyContext(context: unknown): TeamsReplyContext | undefined {
  return isRecord(context) && isRecord(context.reference)
    ? (context as TeamsReplyContext)
    : undefined;
}

function readStoredTeamsData({ channelData }: StoredChannelContext): StoredTeamsData {
  return isRecord(channelData?.teams) ? (channelData.teams as StoredTeamsData) : {};
}

/** Teams appends the id of the thread's first message to a conversation id, as in "19:…;messageid=17". */
function withoutMessageId(conversationId: string): string {
  return conversationId.replace(/;messageid=.*/is, '');
}

/** Removes what earlier versions appended to the id of a channel. */
function stripSuffixes(conversationId: string): string {
  const separator = conversationId.lastIndexOf('::');
  const isThread = conversationId.startsWith('thread=', separator + 2);
  const id = separator > 0 && !isThread ? conversationId.slice(0, separator) : conversationId;
  const semicolon = id.indexOf(';');
  return semicolon > 0 ? id.slice(0, semicolon) : id;
}
