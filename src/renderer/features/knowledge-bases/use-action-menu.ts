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
      // The button of the open menu closes it by itself. If it were closed here, the button would open it again.
      const own = '[role="menu"], [aria-haspopup="menu"][aria-expanded="true"]';
      const isOwn = event.target instanceof Element && event.target.closest(own);
      if (!isOwn) closeActionMenu();
    };
    document.addEventListener('pointerdown', close, { capture: true });
    return () => document.removeEventListener('pointerdown', close, { capture: true });
  }, [openActionMenuId, closeActionMenu]);
  return { openActionMenuId, closeActionMenu, handleActionMenuOpenChange };
}
