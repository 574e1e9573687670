import type { FocusEvent, KeyboardEvent } from 'react';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { CloudSidebarActions } from '#renderer/platform/cloud-tasks/use-cloud-sidebar-actions.ts';
import { findStep, isMovable } from './drop-target.ts';
import { rowAt } from './row-at.ts';
import type { SidebarRow } from './sidebar-rows.ts';
import type { ListFocus } from './use-list-focus.ts';
import type { SidebarActions } from '#renderer/platform/tasks/use-sidebar-actions.ts';

interface Deps {
  rows: readonly SidebarRow[];
  layout: SidebarLayout;
  actions: SidebarActions;
  backgroundActions: CloudSidebarActions;
  focus: ListFocus;
  /** Expands or collapses the row. */
  toggle: (row: SidebarRow) => void;
  edit: (row: SidebarRow) => void;
}

/** Provides keyboard equivalents for every pointer action in the list. */
export function useListKeys(deps: Deps) {
  const { rows, layout, actions, backgroundActions, focus, toggle, edit } = deps;
  /** Returns whether the key was handled. */
  const handleKey = (key: string, isAlt: boolean, row: SidebarRow): boolean => {
    const index = rows.indexOf(row);
    const goTo = (reachable: SidebarRow | undefined): boolean => {
      if (reachable) focus.moveTo(reachable.key);
      return true;
    };
    if (isAlt) {
      const direction = { ArrowUp: -1, ArrowDown: 1 }[key] as -1 | 1 | undefined;
      if (!direction || !isMovable(row)) return false;
      const step = findStep(rows, row, direction, layout);
      if (step) actions.drop(step);
      return true;
    }
    switch (key) {
      case 'ArrowDown':
        return goTo(rows.slice(index + 1).find(isReachable));
      case 'ArrowUp':
        return goTo(rows.slice(0, index).findLast(isReachable));
      case 'Home':
        return goTo(rows.find(isReachable));
      case 'End':
        return goTo(rows.findLast(isReachable));
      case 'ArrowRight':
      case 'ArrowLeft': {
        const isOpen = 'isOpen' in row ? row.isOpen : undefined;
        if (isOpen === (key === 'ArrowLeft')) toggle(row);
        else if (key === 'ArrowLeft') return goTo(findParent(rows, index));
        return true;
      }
      case 'F2':
        edit(row);
        return ['task', 'background', 'conversation', 'remote-project'].includes(row.type)
          ? goTo(row)
          : true;
      case 'Delete':
        if (row.type === 'project') actions.deleteProject(row.project);
        if (row.type === 'remote-project') backgroundActions.deleteProject(row.project);
        if (row.type === 'background' && !row.task.item.computer)
          backgroundActions.delete(row.task);
        if (row.type !== 'task' && row.type !== 'conversation') return false;
        goTo([...rows.slice(index + 1), ...rows.slice(0, index).toReversed()].find(isReachable));
        actions.moveToTrash(row.task);
        return true;
      default:
        return false;
    }
  };

  return {
    onFocus: ({ target }: FocusEvent): void => {
      const at = rowAt(rows, target);
      if (at) focus.follow(at.row.key);
    },
    onKeyDown: (event: KeyboardEvent): void => {
      if (event.ctrlKey || event.metaKey || event.shiftKey) return;
      // The focus moves on after a deletion, so a key that is held down would delete the following tasks too.
      if (event.key === 'Delete' && event.repeat) return;
      const at = rowAt(rows, event.target);
      if (at && handleKey(event.key, event.altKey, at.row)) event.preventDefault();
    },
  };
}

function isReachable({ type }: SidebarRow): boolean {
  return type !== 'day' && type !== 'hint';
}

const containers: readonly SidebarRow['type'][] = ['project', 'remote-project', 'channel', 'app'];

/** Returns the project, chat platform, application or section that contains the row. */
function findParent(rows: readonly SidebarRow[], index: number): SidebarRow | undefined {
  const row = rows[index]!;
  const isNested =
    row.type === 'rest' ||
    (row.type === 'conversation' && !row.isPinned) ||
    ((row.type === 'task' || row.type === 'background') && row.isNested);
  return rows
    .slice(0, index)
    .findLast(({ type }) => type === 'section' || (isNested && containers.includes(type)));
}
