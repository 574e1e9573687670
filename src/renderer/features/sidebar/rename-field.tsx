import { useRef } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { controlFrame } from '#renderer/platform/design/field.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';

interface RenameFieldProps {
  task: SidebarTask;
  autoFocus?: boolean;
  /** Undefined leaves the name as it is. */
  onEnd: (name: string | undefined, byKey: boolean) => void;
}

/** Takes the place of a task's name while it gets another one. */
export function RenameField({ task, autoFocus, onEnd }: RenameFieldProps) {
  const hasEnded = useRef(false);
  const end = (text: string | undefined, byKey: boolean): void => {
    // Taking the field away also takes the focus from it.
    if (hasEnded.current) return;
    hasEnded.current = true;
    const name = text?.trim();
    onEnd(name && name !== task.name ? name : undefined, byKey);
  };
  return (
    <input
      aria-label={t('sidebar.newName')}
      className={classNames(controlFrame, 'h-7 px-1.5')}
      maxLength={200}
      autoFocus={autoFocus}
      defaultValue={nameOf(task)}
      onFocus={({ currentTarget }) => currentTarget.select()}
      onBlur={({ currentTarget }) => end(currentTarget.value, false)}
      onKeyDown={(event) => {
        // The keys of the list mean something else here.
        event.stopPropagation();
        if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
        // Or the key would also press whatever gets the focus next.
        event.preventDefault();
        end(event.key === 'Enter' ? event.currentTarget.value : undefined, true);
      }}
    />
  );
}
