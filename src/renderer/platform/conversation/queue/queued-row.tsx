import { ArrowUp, Pencil, SendHorizontal, Trash } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface QueuedRowProps {
  ref: Ref<HTMLLIElement>;
  text: ReactNode;
  /** Shown when the user points at the text. */
  title: string | undefined;
  /** Marks between the text and the buttons. */
  children?: ReactNode;
  /** Absent if nothing can be done with the message any more. */
  actions: QueuedActions | undefined;
}

/** What the user can do with a waiting message. Each is absent if it is not possible now. */
interface QueuedActions {
  onMoveUp?: () => void;
  /** Sends it into the running turn, or starts one with it. */
  send?: { name: 'steer' | 'sendNow'; onSend: () => void };
  onEdit?: () => void;
  onRemove: () => void;
}

/** Shows a message that waits for the agent. */
export function QueuedRow({ ref, text, title, children, actions }: QueuedRowProps) {
  return (
    <li
      ref={ref}
      className="group flex min-h-8 items-center gap-0.5 rounded-control pr-1 pl-2 hover:bg-hover"
    >
      <span className="min-w-0 flex-1 truncate" title={title}>
        {text}
      </span>
      {children}
      {actions && <RowButtons {...actions} />}
    </li>
  );
}

function RowButtons({ onMoveUp, send, onEdit, onRemove }: QueuedActions) {
  return (
    <div className="flex opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
      {onMoveUp && (
        <IconButton size="small" icon={ArrowUp} label={t('queue.moveUp')} onClick={onMoveUp} />
      )}
      {send && (
        <IconButton
          size="small"
          icon={SendHorizontal}
          label={t(`queue.${send.name}`)}
          onClick={send.onSend}
        />
      )}
      {onEdit && <IconButton size="small" icon={Pencil} label={t('queue.edit')} onClick={onEdit} />}
      <IconButton size="small" icon={Trash} label={t('queue.remove')} onClick={onRemove} />
    </div>
  );
}
