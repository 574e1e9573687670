import { useMutation } from '@tanstack/react-query';
import { CirclePause } from 'lucide-react';
import { useEffect, useState } from 'react';
import * as z from 'zod/mini';
import { useConversationContext } from '#renderer/platform/conversation/conversation/use-conversation.ts';
import { QueuedRow } from '#renderer/platform/conversation/queue/queued-row.tsx';
import { QueuedTextField } from '#renderer/platform/conversation/queue/queued-text-field.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRemovedRowFocus } from '#renderer/platform/design/use-removed-row-focus.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import { nameOfAgentInputEdit } from '#shared/chats/kept-texts.ts';

type Change = Parameters<RpcApi['apps']['changeAgentInputs']['mutate']>[0]['change'];

interface InputQueue {
  readonly bindingId: string;
  readonly revision: number;
  readonly paused: boolean;
  readonly items: readonly WaitingInput[];
}

interface WaitingInput {
  readonly inputId: string;
  readonly revision: number;
  readonly text: string;
  readonly deliveryState: string;
  readonly allowedActions: readonly string[];
  readonly error?: string;
}

const editSchema = z.string();

/** Lists what an application has asked of its agent and what still waits, above the message box. */
export default function WaitingInputs({ subChatId }: { subChatId: string }) {
  const { apps } = useRpc();
  const [queue, setQueue] = useState<InputQueue>();
  useSubscription(apps.agentInputs, { subChatId }, { onData: setQueue });
  const { bindingId = '', revision = 0, paused = false, items = [] } = queue ?? {};
  const change = useMutation({
    mutationFn: (wanted: Change) => apps.changeAgentInputs.mutate({ bindingId, change: wanted }),
  });
  if (items.length === 0) return null;
  const queued = items.filter(({ deliveryState }) => deliveryState === 'queued');
  const moveUp = ({ inputId }: WaitingInput): void => {
    const ids = queued.map((item) => item.inputId);
    const place = ids.indexOf(inputId);
    const orderedInputIds = ids.toSpliced(place, 1).toSpliced(place - 1, 0, inputId);
    change.mutate({ action: 'reorder', orderedInputIds, expectedQueueRevision: revision });
  };
  return (
    <section
      aria-label={t('nkapps.waiting')}
      className="mx-3 rounded-t-card border border-b-0 border-line bg-sunken px-1.5 pt-1.5 pb-1"
    >
      <div className="flex items-center gap-2 pr-1 pl-2 text-small text-muted">
        {paused && <CirclePause size={16} aria-hidden />}
        <h2 className="flex-1">{t(paused ? 'queue.paused' : 'nkapps.waiting')}</h2>
        <Button
          size="small"
          kind={paused ? 'secondary' : 'quiet'}
          onClick={() => change.mutate({ action: paused ? 'resume' : 'pause' })}
        >
          {t(paused ? 'queue.resume' : 'nkapps.waiting.pause')}
        </Button>
      </div>
      <ol>
        {items.map((item) => (
          <InputRow
            key={item.inputId}
            item={item}
            subChatId={subChatId}
            onChange={change.mutateAsync}
            onMoveUp={queued.indexOf(item) > 0 ? () => moveUp(item) : undefined}
          />
        ))}
      </ol>
    </section>
  );
}

interface InputRowProps {
  item: WaitingInput;
  subChatId: string;
  onChange: (change: Change) => Promise<unknown>;
  onMoveUp: (() => void) | undefined;
}

function InputRow({ item, subChatId, onChange, onMoveUp }: InputRowProps) {
  const { inputId, revision: expectedRevision, text, error, allowedActions } = item;
  const name = nameOfAgentInputEdit(inputId);
  const [edit, setEdit] = useKeptText({ name, schema: editSchema, subChatId });
  const [isEditing, setIsEditing] = useState(edit !== undefined);
  const { composer } = useConversationContext();
  const row = useRemovedRowFocus();
  const endEdit = (): void => {
    setIsEditing(false);
    composer.current?.focus();
  };
  const shown = { inputId, expectedRevision };
  const request = (change: Change): void => void onChange(change).catch(() => {});
  if (isEditing) {
    return (
      <li ref={row}>
        <InputEditor
          item={item}
          text={edit ?? text}
          onType={setEdit}
          onChange={onChange}
          onClose={endEdit}
        />
      </li>
    );
  }
  const send = (['steer', 'sendNow'] as const).find((action) => allowedActions.includes(action));
  return (
    <QueuedRow
      ref={row}
      text={text}
      title={error ?? text}
      actions={{
        onMoveUp,
        send: send && { name: send, onSend: () => request({ action: send, ...shown }) },
        onEdit: allowedActions.includes('edit') ? () => setIsEditing(true) : undefined,
        onRemove: () => request({ action: 'remove', ...shown }),
      }}
    >
      {error && <span className="px-1 text-small text-danger">{t('queue.startFailed')}</span>}
    </QueuedRow>
  );
}

interface InputEditorProps {
  item: WaitingInput;
  text: string;
  /** Keeps what the user types until it is saved or cancelled. */
  onType: (text: string | undefined) => void;
  onChange: (change: Change) => Promise<unknown>;
  onClose: () => void;
}

/** Edits a waiting request, which does not start meanwhile. */
function InputEditor({ item, text, onType, onChange, onClose }: InputEditorProps) {
  const { inputId, revision: expectedRevision } = item;
  useEffect(() => {
    // It may have started, or another window edits it.
    onChange({ action: 'beginEdit', inputId }).catch(onClose);
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- once for each editor
  }, []);
  const finish = (): void => {
    onType(undefined);
    onClose();
  };
  const save = async (): Promise<void> => {
    if (!text.trim()) return;
    await onChange({ action: 'update', inputId, expectedRevision, text });
    finish();
  };
  const cancel = (): void => {
    finish();
    void onChange({ action: 'cancelEdit', inputId }).catch(() => undefined);
  };
  return (
    <QueuedTextField
      text={text}
      onChange={onType}
      onSave={() => void save().catch(() => undefined)}
      onCancel={cancel}
    />
  );
}
