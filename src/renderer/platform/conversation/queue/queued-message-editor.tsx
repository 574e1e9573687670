import { useMutation } from '@tanstack/react-query';
import * as z from 'zod';
import {
  draftOfMessage,
  isComposedText,
  withText,
} from '#renderer/platform/composer/message-parts.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { nameOfQueuedEdit } from '#shared/chats/kept-texts.ts';
import { useConversation, useKeptTextOwner } from '../conversation/use-conversation.ts';
import { QueuedTextField } from './queued-text-field.tsx';

const editSchema = z.string();

/** Returns the user's correction of a queued message. While there is one, the queue holds the message back. */
export function useQueuedEdit({ id }: TurnInputQueueItem) {
  const subChatId = useKeptTextOwner();
  return useKeptText({ name: nameOfQueuedEdit(id), schema: editSchema, subChatId });
}

/** Edits a queued message. The queue holds the message back while the editor is open. */
export function QueuedMessageEditor(props: { item: TurnInputQueueItem; onClose: () => void }) {
  const { item, onClose } = props;
  const { subChatId } = useConversation();
  const { agent } = useRpc();
  const { userMessageParts: parts = [] } = item;
  const isComposed = parts.some(isComposedText);
  const [edit, setEdit] = useQueuedEdit(item);
  const prompt = edit ?? (isComposed ? draftOfMessage(parts).text : item.prompt);
  const finish = (): void => {
    setEdit(undefined);
    onClose();
  };
  const update = useMutation({
    ...agent.updateQueuedMessage.mutationOptions(),
    onSuccess: finish,
  });
  const place = { subChatId, id: item.id };
  useSubscription(agent.editQueuedMessage, place, {
    // The message left the queue before it could be held.
    onData: (isHeld) => !isHeld && onClose(),
  });

  const save = (): void => {
    if (!prompt.trim()) return;
    update.mutate({
      ...place,
      prompt,
      ...(isComposed && { userMessageParts: withText(parts, prompt) }),
    });
  };
  return (
    <QueuedTextField
      text={prompt}
      isSaving={update.isPending}
      onChange={setEdit}
      onSave={save}
      onCancel={finish}
    />
  );
}
