import { useMutation } from '@tanstack/react-query';
import { ArrowUp, CirclePause, Pencil, SendHorizontal, Trash } from 'lucide-react';
import { useState } from 'react';
import { QueuedTextField } from '#renderer/platform/conversation/queue/queued-text-field.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';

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

/** Lists what an application has asked of its agent and what still waits, above the message box. */
export default function WaitingInputs({ subChatId }: { subChatId: string }) {
  const { apps } = useRpc();
  const [queue, setQueue] = useState<InputQueue>();
  const [editedId, setEditedId] = useState<string>();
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
        {items.map((item) =>
          item.inputId === editedId ? (
            <InputEditor
              key={item.inputId}
              item={item}
              onChange={change.mutateAsync}
              onClose={() => setEditedId(undefined)}
            />
          ) : (
            <InputRow
              key={item.inputId}
              item={item}
              onChange={change.mutate}
              onMoveUp={queued.indexOf(item) > 0 ? () => moveUp(item) : undefined}
              onEdit={() =>
                change.mutate(
                  { action: 'beginEdit', inputId: item.inputId },
                  { onSuccess: () => setEditedId(item.inputId) },
                )
              }
            />
          ),
        )}
      </ol>
    </section>
  );
}

interface InputRowProps {
  item: WaitingInput;
  onChange: (change: Change) => void;
  onMoveUp: (() => void) | undefined;
  onEdit: () => void;
}

function InputRow({ item, onChange, onMoveUp, onEdit }: InputRowProps) {
  const { inputId, revision: expectedRevision, text, error, allowedActions } = item;
  const shown = { inputId, expectedRevision };
  const send = (['steer', 'sendNow'] as const).find((action) => allowedActions.includes(action));
  return (
    <li className="group flex min-h-8 items-center gap-0.5 rounded-control pr-1 pl-2 hover:bg-hover">
      <span className="min-w-0 flex-1 truncate" title={error ?? text}>
        {text}
      </span>
      {error && <span className="px-1 text-small text-danger">{t('queue.startFailed')}</span>}
      <div className="flex opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
        {onMoveUp && (
          <IconButton size="small" icon={ArrowUp} label={t('queue.moveUp')} onClick={onMoveUp} />
        )}
        {send && (
          <IconButton
            size="small"
            icon={SendHorizontal}
            label={t(`queue.${send}`)}
            onClick={() => onChange({ action: send, ...shown })}
          />
        )}
        {allowedActions.includes('edit') && (
          <IconButton size="small" icon={Pencil} label={t('queue.edit')} onClick={onEdit} />
        )}
        <IconButton
          size="small"
          icon={Trash}
          label={t('queue.remove')}
          onClick={() => onChange({ action: 'remove', ...shown })}
        />
      </div>
    </li>
  );
}

interface InputEditorProps {
  item: WaitingInput;
  onChange: (change: Change) => Promise<unknown>;
  onClose: () => void;
}

/** Edits a waiting request, which does not start meanwhile. */
function InputEditor({ item, onChange, onClose }: InputEditorProps) {
  const { inputId, revision: expectedRevision } = item;
  const [text, setText] = useState(item.text);
  const save = async (): Promise<void> => {
    if (!text.trim()) return;
    await onChange({ action: 'update', inputId, expectedRevision, text });
    onClose();
  };
  const cancel = (): void => {
    onClose();
    void onChange({ action: 'cancelEdit', inputId }).catch(() => undefined);
  };
  return (
    <li>
      <QueuedTextField
        text={text}
        onChange={setText}
        onSave={() => void save().catch(() => undefined)}
        onCancel={cancel}
      />
    </li>
  );
}
