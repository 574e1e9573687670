import { useEffect, useRef, useState } from 'react';
import type { VirtualListHandle } from '#renderer/platform/design/virtual-list.tsx';
import type { SidebarRow } from './sidebar-rows.ts';

/**
 * The Tab key leads to one row of the list, and the arrow keys from there to the others. Until somebody has
 * been there, that is the row of what the main area shows.
 */
export function useListFocus(rows: readonly SidebarRow[], activeKey: string | undefined) {
  const list = useRef<VirtualListHandle>(null);
  const [lastKey, setLastKey] = useState<string>();
  const [wanted, setWanted] = useState<{ key: string }>();
  const isThere = (key: string | undefined): boolean => rows.some((row) => row.key === key);
  const tabStopKey = [lastKey, activeKey].find(isThere) ?? rows[0]?.key;

  // The row may have to be drawn first.
  useEffect(() => {
    if (!wanted) return;
    const row = document.querySelector(`[data-key="${CSS.escape(wanted.key)}"]`);
    row?.querySelector<HTMLElement>('button, input')?.focus({ preventScroll: true });
  }, [wanted]);

  return {
    list,
    tabStopKey,
    /** Somebody has gone to this row by themselves. */
    follow: setLastKey,
    moveTo: (key: string): void => {
      setLastKey(key);
      setWanted({ key });
      const index = rows.findIndex((row) => row.key === key);
      if (index >= 0) list.current?.revealIndex(index);
    },
  };
}

export type ListFocus = ReturnType<typeof useListFocus>;
