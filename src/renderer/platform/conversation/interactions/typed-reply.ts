import { useEffect, useImperativeHandle, useState } from 'react';
import { isEmptyDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import {
  labelOfToken,
  mapMentionTokens,
  type MentionToken,
} from '#shared/messages/mention-tokens.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import {
  type TypedReply,
  useConversationContext,
  useConversationState,
} from '../conversation/use-conversation.ts';
import { useSend } from '../use-send.ts';

/** The agent receives only this much text with a denial, less the sentence around it. */
const maxReplyLength = 9000;

/** Identifies the cards that have been shown above an empty message box. What is written from then on replies to them. */
const repliedCards = new Set<string>();

/**
 * Makes the calling card the receiver of what is sent from the message box. A text that was begun before the card
 * appeared is not meant for it, and is sent as an ordinary message.
 */
export function useTypedReply(toResponse: TypedReply): void {
  const isReply = useIsReply();
  const { typedReply } = useConversationContext();
  useImperativeHandle<TypedReply | null, TypedReply | null>(typedReply, () =>
    isReply ? toResponse : null,
  );
}

/** Returns whether the message box holds, or waits for, a reply to the open card. */
export function useIsReply(): boolean {
  const { isForAgent } = useConversationContext();
  const key = useConversationState(({ interactions }) => interactions[0]?.interactionKey ?? '');
  const hasDraft = useHasDraft();
  const [isReply, setIsReply] = useState(!hasDraft || repliedCards.has(key));
  if (!isReply && !hasDraft) setIsReply(true);
  useEffect(() => {
    if (isReply) repliedCards.add(key);
  }, [isReply, key]);
  return isReply && isForAgent;
}

/** Returns true while the message box holds something, or its content is still being sent. */
export function useHasDraft(): boolean {
  const [draft] = useDraft(useConversationContext().draftName);
  return !isEmptyDraft(draft) || draft.outgoing.length > 0;
}

/** Returns a function that replies to the open question or approval, or else sends a normal message. */
export function useReplyOrSend(): (message: OutgoingMessage) => Promise<void> {
  const { typedReply, conversation, source } = useConversationContext();
  const send = useSend();
  return async (message) => {
    const { userMessageParts: parts } = message;
    const reply = replyOf(parts);
    const response = typedReply.current?.(reply);
    const isDelivered = response !== undefined && (await source.interactions?.respond(response));
    // The interaction was settled elsewhere, which the window may have missed.
    if (response && !isDelivered) void conversation.open();
    const isDenial = response?.kind === 'approval' && !response.approved;
    // A reply carries only text, so attachments follow as a normal message.
    const isWhole = parts.every(isText) && !(isDenial && reply.length > maxReplyLength);
    if (!isDelivered || !isWhole) await send(message);
  };
}

function isText({ type }: UserMessagePart): boolean {
  return type === 'text' || type === 'pasted-text-content';
}

/** Returns a message as plain text. Files are named by their paths, because their short names would say too little. */
function replyOf(parts: readonly UserMessagePart[]): string {
  return parts.map(describePart).join('').trim();
}

function describePart(part: UserMessagePart): string {
  if (part.type === 'pasted-text-content') return `\n${part.text ?? ''}`;
  if (part.type === 'data-file' || part.type === 'data-image') {
    return `\n${part.data.filePath ?? ''}`;
  }
  if (part.type !== 'text') return '';
  return part.literal ? part.text : mapMentionTokens(part.text, String, describeMention).join('');
}

function describeMention(token: MentionToken): string {
  return /^local:(.+)$/.exec(token.body)?.[1] ?? labelOfToken(token);
}
