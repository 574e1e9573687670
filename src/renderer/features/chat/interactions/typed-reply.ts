import { useImperativeHandle } from 'react';
import { isEmptyDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { type TypedReply, useConversationContext } from '../conversation/use-conversation.ts';
import { useSend } from '../use-send.ts';

/** The agent receives only this much text with a denial, less the sentence around it. */
const maxReplyLength = 9000;

/** Makes the calling card the receiver of what is sent from the message box. */
export function useTypedReply(toResponse: TypedReply): void {
  useImperativeHandle(useConversationContext().typedReply, () => toResponse);
}

/** Returns true while the message box holds something, or its content is still being sent. */
export function useHasDraft(): boolean {
  const [draft] = useDraft(useConversationContext().draftName);
  return !isEmptyDraft(draft) || draft.outgoing.length > 0;
}

/** Returns a function that replies to the open question or approval, or else sends a normal message. */
export function useReplyOrSend(): (message: OutgoingMessage) => Promise<void> {
  const { typedReply } = useConversationContext();
  const { agent } = useRpc();
  const send = useSend();
  return async (message) => {
    const { prompt, userMessageParts } = message;
    const response = typedReply.current?.(prompt);
    // False means that the interaction was settled elsewhere in the meantime.
    const isDelivered = response !== undefined && (await agent.respond.mutate(response));
    // A reply carries only text, so attachments follow as a normal message.
    const isTextOnly = userMessageParts.every(({ type }) => type === 'text');
    if (!isDelivered || !isTextOnly || prompt.length > maxReplyLength) await send(message);
  };
}
