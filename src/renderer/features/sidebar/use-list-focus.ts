import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { VirtualListHandle } from '#renderer/platform/design/virtual-list.tsx';
import type { SidebarRow } from './sidebar-rows.ts';

/**
 * Implements a roving tab index: Tab reaches one row and the arrow keys reach the rest. It starts at the row of
 * the open view.
 */
export function useListFocus(rows: readonly SidebarRow[], activeKey: string | undefined) {
  const list = useRef<VirtualListHandle>(null);
  const [lastKey, setLastKey] = useState<string>();
  const [wanted, setWanted] = useState<{ key: string }>();
  const isThere = (key: string | undefined): boolean => rows.some((row) => row.key === key);
  const tabStopKey = [lastKey, activeKey].find(isThere) ?? rows[0]?.key;

  // The row may not be rendered yet, so focus it in an effect.
  useEffect(() => {
    if (!wanted) return;
    const row = document.querySelector(`[data-key="${CSS.escape(wanted.key)}"]`);
    row?.querySelector<HTMLElement>('button, input')?.focus({ preventScroll: true });
  }, [wanted]);

  // A task that has just begun is at the top, and the list may be scrolled to others.
  const isActiveListed = isThere(activeKey);
  const revealActive = useEffectEvent(() =>
    list.current?.revealIndex(rows.findIndex(({ key }) => key === activeKey)),
  );
  useEffect(() => {
    if (isActiveListed) revealActive();
  }, [activeKey, isActiveListed]);

  return {
    list,
    tabStopKey,
    /** Records that the user moved the focus to a row. */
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
