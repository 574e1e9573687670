import { useMutation } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { errorCode } from '#shared/errors.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import { useSpaceContext } from './space-context.ts';

type Change =
  | { kind: 'edit'; text: string }
  | { kind: 'react'; emoji: string; isSet: boolean }
  | { kind: 'remove' };

const failures: Partial<Record<string, LabelKey>> = {
  CONFLICT: 'spaceChat.change.conflict',
  FORBIDDEN: 'spaceChat.change.forbidden',
  NOT_FOUND: 'spaceChat.change.gone',
  RESULT_UNKNOWN: 'spaceChat.change.unknown',
};

/** Returns a mutation that changes a message for all members. */
export function useChangeMessage({ messageId, revision: expectedRevision }: ConversationMessage) {
  const { client, messages, space } = useSpaceContext();
  return useMutation({
    meta: { showsFailure: true },
    async mutationFn(change: Change): Promise<void> {
      const { contextId, conversationId } = await messages.whenLoaded();
      const command = {
        contextId,
        spaceId: space.id,
        conversationId,
        messageId,
        commandId: crypto.randomUUID(),
      };
      const send = () => {
        switch (change.kind) {
          case 'edit':
            return client.editMessage({ ...command, expectedRevision, text: change.text });
          case 'react': {
            const { emoji, isSet } = change;
            return client.setMessageReaction({ ...command, emoji, isSet });
          }
          case 'remove':
            return client.removeMessage('removeMessage', { ...command, expectedRevision });
        }
      };
      const { status, code } = await send();
      if (status !== 'SUCCEEDED') throw Object.assign(new Error(code), { code });
    },
    onError(error) {
      const text = t(failures[errorCode(error) ?? ''] ?? 'spaceChat.change.failed');
      toast.error(text, { id: text });
    },
  });
}
