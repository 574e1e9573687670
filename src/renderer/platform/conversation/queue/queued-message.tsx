import { useMutation } from '@tanstack/react-query';
import { Paperclip } from 'lucide-react';
import { useState } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRemovedRowFocus } from '#renderer/platform/design/use-removed-row-focus.ts';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { useConversationContext, useConversationState } from '../conversation/use-conversation.ts';
import { QueuedRow } from './queued-row.tsx';
import { QueuedMessageEditor, useQueuedEdit } from './queued-message-editor.tsx';

interface QueuedMessageProps {
  item: TurnInputQueueItem;
  /** The item above, if the two can change places. */
  before: TurnInputQueueItem | undefined;
}

export function QueuedMessage({ item, before }: QueuedMessageProps) {
  const { id, promptPreview, attachmentCount, errorMessage } = item;
  /** The message is on its way into the running turn, so that nothing can be done with it any more. */
  const isSteering = item.state === 'steering';
  const { source, composer } = useConversationContext();
  const isWorking = useConversationState(({ turn }) => turn !== undefined);
  const canSteer = useFeatureFlag('agentMessageSteeringEnabled');
  const queue = useConversationState((state) => state.queue);
  const canSend = isWorking ? canSteer && source.queue?.steer : source.queue?.sendNow;
  const [edit] = useQueuedEdit(item);
  const [isEditing, setIsEditing] = useState(edit !== undefined);
  const row = useRemovedRowFocus();
  const sendNow = useMutation({ mutationFn: async () => source.queue?.sendNow?.(id) });
  const steer = useMutation({
    mutationFn: async () => source.queue?.steer?.(id),
    onSuccess: (isTaken) => isTaken || toast(t('queue.notSteered')),
  });
  const remove = useMutation({ mutationFn: async () => source.queue?.remove(id) });
  const reorder = useMutation({
    mutationFn: async (order: { ids: string[]; queueVersion: number }) =>
      source.queue?.reorder?.(order),
  });

  const moveUp = (): void => {
    if (!queue || !before) return;
    const ids = queue.items
      .filter(({ state }) => state !== 'starting' && state !== 'steering')
      .map((other) => other.id)
      .filter((other) => other !== id);
    const order = ids.toSpliced(ids.indexOf(before.id), 0, id);
    reorder.mutate({ ids: order, queueVersion: queue.queueVersion });
  };

  const endEdit = (): void => {
    setIsEditing(false);
    composer.current?.focus();
  };

  if (isEditing) {
    return (
      <li ref={row}>
        <QueuedMessageEditor item={item} onClose={endEdit} />
      </li>
    );
  }
  return (
    <QueuedRow
      ref={row}
      text={promptPreview || (attachmentCount === 0 && t(nameContent(item)))}
      title={errorMessage}
      actions={
        isSteering
          ? undefined
          : {
              onMoveUp: before && source.queue?.reorder && moveUp,
              send: canSend
                ? isWorking
                  ? { name: 'steer', onSend: () => steer.mutate() }
                  : { name: 'sendNow', onSend: () => sendNow.mutate() }
                : undefined,
              onEdit: source.isLocal ? () => setIsEditing(true) : undefined,
              onRemove: () => remove.mutate(),
            }
      }
    >
      {attachmentCount > 0 && (
        <span className="flex items-center gap-1 px-1 text-small text-muted">
          <Paperclip size={14} aria-hidden />
          {attachmentCount}
        </span>
      )}
    </QueuedRow>
  );
}

/** Returns the name of what a message without any words consists of. */
function nameContent({ userMessageParts: parts = [] }: TurnInputQueueItem) {
  const isPasted = parts.some(({ type }) => type === 'pasted-text-content');
  return isPasted ? 'composer.pastedText' : 'annotation.list';
}
