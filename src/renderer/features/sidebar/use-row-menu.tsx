import { useState } from 'react';
import { MenuAt } from '#renderer/platform/design/menu.tsx';
import { menuOf } from './row-menu.ts';
import type { SidebarRow } from './sidebar-rows.ts';
import type { ListFocus } from './use-list-focus.ts';

interface Place {
  x: number;
  y: number;
}

/** Shows the menu of a row, which gets the focus back afterwards. */
export function useRowMenu(parts: Parameters<typeof menuOf>[1], focus: ListFocus) {
  const [menu, setMenu] = useState<{ row: SidebarRow; place: Place }>();
  /** Returns false if the row has no menu. */
  const show = (row: SidebarRow, place: Place): boolean => {
    if (!menuOf(row, parts)) return false;
    setMenu({ row, place });
    return true;
  };
  const element = menu && (
    <MenuAt
      place={menu.place}
      entries={menuOf(menu.row, parts) ?? []}
      onClose={() => {
        setMenu(undefined);
        focus.moveTo(menu.row.key);
      }}
    />
  );
  return { ownerKey: menu?.row.key, show, element };
}
