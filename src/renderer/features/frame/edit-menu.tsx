import { useEffect, useState } from 'react';
import { MenuAt, type MenuItem } from '#renderer/platform/design/menu.tsx';
import { listEditActions } from './edit-actions.ts';

interface OpenMenu {
  place: { x: number; y: number };
  items: MenuItem[];
  previousFocus: Element | null;
}

/**
 * The context menu of text fields, selections and links. It replaces the browser's, whose entries
 * ("Inspect", "Search the web") do not belong in a desktop application.
 */
export function EditMenu() {
  const [menu, setMenu] = useState<OpenMenu>();
  useEffect(() => {
    const open = (event: MouseEvent): void => {
      // A feature has opened its own menu, or the target is in a file dialog outside the page.
      if (event.defaultPrevented || !document.body.contains(event.target as Node)) return;
      const items = listEditActions(event.target as Element);
      if (items.length === 0) return;
      event.preventDefault();
      const place = { x: event.clientX, y: event.clientY };
      setMenu({ place, items, previousFocus: document.activeElement });
    };
    document.addEventListener('contextmenu', open);
    return () => document.removeEventListener('contextmenu', open);
  }, []);
  if (!menu) return null;
  // The open menu traps the focus, and editing commands act on the focused element: they run after it closes.
  const afterClose = (action?: () => void) => () => void setTimeout(() => action?.());
  const restoreFocus = afterClose(() => {
    if (document.activeElement === document.body)
      (menu.previousFocus as HTMLElement | null)?.focus();
  });
  return (
    <MenuAt
      place={menu.place}
      entries={menu.items.map((item) => ({ ...item, onSelect: afterClose(item.onSelect) }))}
      onClose={() => {
        setMenu(undefined);
        restoreFocus();
      }}
    />
  );
}
