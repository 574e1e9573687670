import { useRef, useState, type DragEvent } from 'react';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import { type DropTarget, findDropTarget, isMovable, type MovableRow } from './drop-target.ts';
import { rowAt } from './row-at.ts';
import type { SidebarRow } from './sidebar-rows.ts';

interface Deps {
  rows: readonly SidebarRow[];
  layout: SidebarLayout;
  onDrop: (target: DropTarget) => void;
}

/** Lets the user reorder tasks and projects by dragging. */
export function useRowDrag({ rows, layout, onDrop }: Deps) {
  const dragged = useRef<MovableRow>(undefined);
  const [target, setTarget] = useState<DropTarget>();

  const end = (): void => {
    dragged.current = undefined;
    setTarget(undefined);
  };
  return {
    /** The current drop target drives the drop indicator. */
    target,
    handlers: {
      onDragStart: (event: DragEvent): void => {
        const row = rowAt(rows, event.target)?.row;
        if (!row || !isMovable(row)) return;
        dragged.current = row;
        event.dataTransfer.effectAllowed = 'move';
        // A custom data type keeps text fields from accepting the drop.
        event.dataTransfer.setData('application/x-sidebar-row', row.key);
      },
      onDragOver: (event: DragEvent): void => {
        const under = rowAt(rows, event.target);
        if (!dragged.current || !under) return;
        const { top, height } = under.element.getBoundingClientRect();
        const half = event.clientY < top + height / 2 ? 'before' : 'after';
        const next = findDropTarget(dragged.current, under.row, half, { rows, layout });
        if (next) event.preventDefault();
        if (next?.key !== target?.key || next?.mark !== target?.mark) setTarget(next);
      },
      onDragLeave: (event: DragEvent<HTMLElement>): void => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setTarget(undefined);
      },
      onDrop: (event: DragEvent): void => {
        if (!target) return;
        event.preventDefault();
        onDrop(target);
        end();
      },
      onDragEnd: end,
    },
  };
}
