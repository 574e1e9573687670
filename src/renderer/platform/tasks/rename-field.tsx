import { useRef, useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { controlFrame } from '#renderer/platform/design/field.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import { nameOf } from './use-sidebar-actions.ts';

interface RenameFieldProps {
  task: Pick<SidebarTask, 'name'>;
  autoFocus?: boolean;
  /** Receives the new name, or undefined if the name is unchanged. */
  onEnd: (name: string | undefined, byKey: boolean) => void;
}

/** Replaces the name of a task or project with a text field while it is being renamed. */
export function RenameField({ task, autoFocus, onEnd }: RenameFieldProps) {
  const hasEnded = useRef(false);
  // Meanwhile the task may get its generated name. Leaving the field as it was must not undo that.
  const [shownName] = useState(() => nameOf(task));
  const end = (text: string | undefined, byKey: boolean): void => {
    // Unmounting the field fires a blur event, which must not end the edit twice.
    if (hasEnded.current) return;
    hasEnded.current = true;
    const name = text?.trim();
    onEnd(name && name !== shownName ? name : undefined, byKey);
  };
  return (
    <input
      aria-label={t('sidebar.newName')}
      className={classNames(controlFrame, 'h-7 px-1.5')}
      maxLength={200}
      autoFocus={autoFocus}
      defaultValue={shownName}
      onFocus={({ currentTarget }) => currentTarget.select()}
      onBlur={({ currentTarget }) => end(currentTarget.value, false)}
      onKeyDown={(event) => {
        // Keep the list's keyboard shortcuts from firing while the user types.
        event.stopPropagation();
        if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
        // Otherwise the key would also activate the element that gets the focus next.
        event.preventDefault();
        end(event.key === 'Enter' ? event.currentTarget.value : undefined, true);
      }}
    />
  );
}
