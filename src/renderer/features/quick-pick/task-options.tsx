import { CalendarClock, MessageSquare } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Status } from '#renderer/platform/design/status.tsx';
import { channelMarkOf } from '#renderer/platform/im-channels/channel-marks.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { QuickPickTask } from '#shared/quick-pick.ts';

export function optionIdOf({ id }: QuickPickTask): string {
  return `quick-pick-${id}`;
}

interface TaskOptionsProps {
  id: string;
  tasks: readonly QuickPickTask[];
  chosen: number;
  onChoose: (index: number) => void;
  onOpen: (task: QuickPickTask) => void;
}

/** Lists the recent tasks. The focus stays in the line above, which names the chosen one. */
export function TaskOptions({ id, tasks, chosen, onChoose, onOpen }: TaskOptionsProps) {
  return (
    <ul
      id={id}
      role="listbox"
      aria-label={t('quickPick.tasks')}
      className="max-h-72 overflow-y-auto border-t border-line p-1.5"
    >
      {tasks.map((task, index) => (
        <TaskOption
          key={task.id}
          task={task}
          isChosen={index === chosen}
          onChoose={() => onChoose(index)}
          onOpen={() => onOpen(task)}
        />
      ))}
    </ul>
  );
}

interface TaskOptionProps {
  task: QuickPickTask;
  isChosen: boolean;
  onChoose: () => void;
  onOpen: () => void;
}

function TaskOption({ task, isChosen, onChoose, onOpen }: TaskOptionProps) {
  const row = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (isChosen) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isChosen]);
  const isScheduled = task.taskGroup === 'scheduled';
  const Icon = {
    scheduled: CalendarClock,
    recent: MessageSquare,
    channel: channelMarkOf(task.channelPlatform ?? ''),
  }[task.taskGroup];
  return (
    <li
      ref={row}
      id={optionIdOf(task)}
      role="option"
      aria-selected={isChosen}
      // Scrolling moves rows below a resting pointer, which must not choose them.
      onMouseMove={() => !isChosen && onChoose()}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onOpen}
      className={classNames(
        'flex h-9 items-center gap-2.5 rounded-control px-2.5',
        isChosen && 'bg-pressed',
      )}
    >
      {Icon && <Icon size={16} aria-hidden className="text-muted" />}
      <span className="min-w-0 flex-1 truncate">{task.name || t('quickPick.untitled')}</span>
      {isScheduled && <span className="text-small text-muted">{t('quickPick.scheduled')}</span>}
      {task.isWaiting ? (
        <Status tone="warning">{t('quickPick.waiting')}</Status>
      ) : (
        task.isRunning && <Status tone="busy">{t('quickPick.running')}</Status>
      )}
    </li>
  );
}
