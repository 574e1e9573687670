import { useCallback, useEffect, useState } from 'react';

/** Keeps at most one of a list's menus open. A press anywhere outside of it closes it. */
export function useActionMenu() {
  const [openActionMenuId, setOpenActionMenuId] = useState<string | null>(null);
  const closeActionMenu = useCallback(() => setOpenActionMenuId(null), []);
  const handleActionMenuOpenChange = useCallback((id: string, isOpen: boolean) => {
    setOpenActionMenuId((current) => {
      if (isOpen) return id;
      return current === id ? null : current;
    });
  }, []);
  useEffect(() => {
    if (openActionMenuId === null) return undefined;
    const close = (event: PointerEvent): void => {
      const isInMenu = event.target instanceof Element && event.target.closest('[role="menu"]');
      if (!isInMenu) closeActionMenu();
    };
    document.addEventListener('pointerdown', close, { capture: true });
    return () => document.removeEventListener('pointerdown', close, { capture: true });
  }, [openActionMenuId, closeActionMenu]);
  return { openActionMenuId, closeActionMenu, handleActionMenuOpenChange };
}
