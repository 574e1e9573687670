import { type ReactNode, useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import type { CloudSidebarActions } from '#renderer/platform/cloud-tasks/use-cloud-sidebar-actions.ts';
import { RenameField } from '#renderer/platform/tasks/rename-field.tsx';
import type { SidebarActions } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type {
  BackgroundRow,
  ConversationRow,
  RemoteProjectRow,
  SidebarRow,
  TaskRow,
} from './sidebar-rows.ts';
import type { ListFocus } from './use-list-focus.ts';

type RenamableRow = TaskRow | BackgroundRow | ConversationRow | RemoteProjectRow;

function isRenamable(row: SidebarRow): row is RenamableRow {
  return ['task', 'background', 'conversation', 'remote-project'].includes(row.type);
}

interface Actions {
  actions: SidebarActions;
  backgroundActions: CloudSidebarActions;
}

/** Lets the user rename a task or a project in its row. A project of this computer has a dialog for it. */
export function useRenaming(actions: Actions, focus: ListFocus) {
  const [renamedKey, setRenamedKey] = useState<string>();
  const edit = (row: SidebarRow): void => {
    if (isRenamable(row)) setRenamedKey(row.key);
    if (row.type === 'project')
      void commandRegistry.execute(RENDERER_COMMANDS.PROJECT_EDIT, row.project);
  };
  /** Returns what takes the row's place while it is being renamed. */
  const fieldFor = (row: SidebarRow): ReactNode => {
    if (row.key !== renamedKey || !isRenamable(row)) return undefined;
    const end = (name: string | undefined, byKey: boolean): void => {
      setRenamedKey(undefined);
      if (name) renameRow(row, name, actions);
      if (byKey) focus.moveTo(row.key);
    };
    return <RenamedRow row={row} onEnd={end} />;
  };
  return { edit, fieldFor };
}

interface RenamedRowProps {
  row: RenamableRow;
  onEnd: (name: string | undefined, byKey: boolean) => void;
}

function RenamedRow({ row, onEnd }: RenamedRowProps) {
  const isIndented =
    row.type === 'conversation' ? !row.isPinned : 'isNested' in row && row.isNested;
  return (
    // The list manages the focus of its rows.
    <div
      data-key={row.key}
      className={classNames('flex h-8 items-center px-0.5', isIndented && 'pl-6')}
    >
      <RenameField task={row.type === 'remote-project' ? row.project : row.task} onEnd={onEnd} />
    </div>
  );
}

function renameRow(row: RenamableRow, name: string, { actions, backgroundActions }: Actions): void {
  if (row.type === 'background') backgroundActions.rename(row.task, name);
  else if (row.type === 'remote-project') backgroundActions.renameProject(row.project, name);
  else actions.rename(row.task, name);
}
