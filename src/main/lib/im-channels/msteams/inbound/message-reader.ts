import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import type { InboundMedia, InboundMessage } from '../../framework/plugins/inbound-message.ts';
import {
  buildTeamsSessionConversationId,
  getTeamsConversationType,
  type TeamsReplyContext,
} from '../conversations.ts';
import type { TeamsActivity, TeamsActivityAttachment } from './activity.ts';
import { downloadAttachment } from './media.ts';
import { stripMentionTags } from './mentions.ts';
import { type RecentTeamsMessages, resolveAndRenderQuote } from './quotes.ts';

interface Deps {
  context: ChannelRuntimeContext;
  recent: RecentTeamsMessages;
  gatewayOrigin: string;
  getSessionToken: () => string;
}

/** Turns a message of Teams into one that the agent reads. */
export async function readTeamsMessage(
  activity: TeamsActivity,
  deps: Deps,
): Promise<InboundMessage> {
  const { from, id, timestamp, reference, context, conversation } = activity;
  const type = getTeamsConversationType(activity);
  const isGroup = type !== 'personal';
  const sender = { id: from.aadObjectId || from.id, name: from.name || 'Unknown' };
  const written = stripMentionTags(activity.text, reference?.bot.name as string | undefined);
  const { finalText: ownText } = resolveAndRenderQuote({}, written, deps.recent);
  const { finalText: quote } = resolveAndRenderQuote(activity, '', deps.recent);
  deps.recent.add(id, { text: written, timestamp });
  const files = await Promise.all(
    activity.attachments.map((attachment) => readAttachment(attachment, deps)),
  );
  const media = files.filter((file) => typeof file === 'object');
  const missing = files.filter((file) => typeof file === 'string');
  const lines = missing.map((name) => t('channels.inbound.file', { name }));
  const { teamId, channelId, channelMembershipType } = context;
  const replyContext: TeamsReplyContext | undefined = reference && {
    reference,
    isGroup,
    inboundActivityId: id,
    senderAadObjectId: from.aadObjectId,
    teamId,
    channelId,
    channelMembershipType,
    teamsConversationType: type,
  };
  return {
    channelId: deps.context.channelId,
    conversationId: buildTeamsSessionConversationId(activity),
    conversationType: isGroup ? 'group' : 'direct',
    conversationName: context.channelName ?? conversation.name,
    sender,
    // The gateway delivers what does not address the bot as history.
    form: isGroup ? 'mention' : 'typed',
    content: {
      text: [ownText, ...lines].filter(Boolean).join('\n'),
      ...(media.length > 0 && { media }),
    },
    ownText,
    ...(quote && { quotes: [quote] }),
    messageId: id,
    timestamp: Date.parse(timestamp ?? '') || Date.now(),
    replyContext,
    context: { ...context, teamsConversationType: type },
  };
}

/** Returns the name of a file that cannot be read, so that the agent is told about it. */
async function readAttachment(
  attachment: TeamsActivityAttachment,
  { context, gatewayOrigin, getSessionToken }: Deps,
): Promise<InboundMedia | string | undefined> {
  const { fetch, mediaDirectory: directory, log } = context;
  try {
    const gatewayToken = getSessionToken();
    return await downloadAttachment(attachment, { fetch, directory, gatewayOrigin, gatewayToken });
  } catch (error) {
    log.warn('Failed to download a Teams attachment', { error: errorMessage(error) });
    return attachment.name ?? attachment.contentType;
  }
}
