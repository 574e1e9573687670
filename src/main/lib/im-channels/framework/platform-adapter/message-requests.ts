import { t } from '#main/lib/desktop/language.ts';
import type { ConversationType } from '#shared/im-channels/channels.ts';
import type { AutoReplyContext } from './auto-reply.ts';
import type {
  DeliveryHints,
  FinalMessageRequest,
  PermissionPresentation,
  Presentation,
  ReplyContext,
  ReplyTarget,
} from '../plugins/reply-records.ts';
import { linkRemotePictures } from './remote-pictures.ts';

interface Destination {
  channelId: string;
  conversationId: string;
  /** Defaults to "direct". */
  conversationType?: ConversationType;
  replyContext?: ReplyContext;
}

type MessageFields = Omit<FinalMessageRequest, 'target'> & Destination;

interface TextMessage extends Destination {
  text: string;
  format?: 'markdown';
  logicalMessageId?: string;
  idempotencyKey?: string;
  deliveryHints?: DeliveryHints;
}

type PermissionMessage = Destination &
  Pick<PermissionPresentation, 'requestId' | 'title' | 'subject' | 'notes'>;

export function createFinalMessageRequest(fields: MessageFields): FinalMessageRequest {
  const {
    channelId,
    conversationId,
    conversationType = 'direct',
    replyContext: opaqueRoute,
    ...message
  } = fields;
  return { target: { channelId, conversationId, conversationType, opaqueRoute }, ...message };
}

export function createTextFinalMessageRequest(input: TextMessage): FinalMessageRequest {
  const { text, format, ...message } = input;
  return createFinalMessageRequest({
    ...message,
    presentation: format === 'markdown' ? toMarkdown(text) : { kind: 'text', text },
  });
}

export function createPermissionFinalMessageRequest(input: PermissionMessage): FinalMessageRequest {
  const { requestId, title, subject, notes, ...destination } = input;
  const key = `permission:${requestId}`;
  return createFinalMessageRequest({
    ...destination,
    presentation: {
      kind: 'permission',
      requestId,
      title,
      subject,
      notes,
      actions: [
        { id: 'allow', label: t('channels.permission.actionAllow'), style: 'primary' },
        { id: 'deny', label: t('channels.permission.actionDeny'), style: 'danger' },
        { id: 'stop', label: t('channels.permission.actionStop'), style: 'default' },
      ],
    },
    logicalMessageId: key,
    idempotencyKey: key,
    deliveryHints: { purpose: 'system' },
  });
}

export function createAutoReplyFinalMessageRequest({
  context: { status, currentTask, pendingMessages, inboundMessage },
}: {
  context: AutoReplyContext;
}): FinalMessageRequest {
  const { channelId, conversationId, conversationType, replyContext, ...message } = inboundMessage;
  const { messageId, timestamp, conversationName, sender, content, mentions, context } = message;
  const { text, richText, media } = content;
  const key = `auto-reply:${messageId}:${status}`;
  return createFinalMessageRequest({
    channelId,
    conversationId,
    conversationType,
    replyContext,
    presentation: {
      kind: 'auto-reply',
      status,
      currentTask: currentTask && { ...currentTask },
      pendingMessages: pendingMessages.map((pending) => ({ ...pending })),
      source: {
        messageId,
        timestamp,
        conversationName,
        sender,
        content: { text, richText, media },
        mentions,
        context,
      },
    },
    logicalMessageId: key,
    idempotencyKey: key,
    deliveryHints: { purpose: 'system' },
  });
}

/** Shows what the agent has written. */
export function toAnswer(text: string): Presentation {
  return toMarkdown(linkRemotePictures(text));
}

export function toMarkdown(text: string): Presentation {
  return { kind: 'markdown', markdown: text, plainTextFallback: text };
}

/** Returns the request for a message of the answer. Sent again under the same id, it is the same message. */
export function toRequest(
  { target, subChatId: sourceSubChatId }: { target: ReplyTarget; subChatId: string },
  id: string,
  presentation: Presentation,
  deliveryHints?: DeliveryHints,
): FinalMessageRequest {
  const ids = { logicalMessageId: id, idempotencyKey: id };
  return { target, presentation, ...ids, deliveryHints, sourceSubChatId };
}
