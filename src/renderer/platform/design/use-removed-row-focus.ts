import { type RefObject, useLayoutEffect, useRef } from 'react';

/**
 * Returns a ref for a row of a list. If the row is removed while it has the focus, as after "Delete", the focus moves
 * to the button before it that remains. Otherwise keyboard users would start again at the top of the page.
 */
export function useRemovedRowFocus(): RefObject<HTMLLIElement | null> {
  const ref = useRef<HTMLLIElement>(null);
  useLayoutEffect(() => {
    const row = ref.current;
    return () => {
      // The row is still in the document here.
      if (!row?.contains(document.activeElement)) return;
      const buttons = Array.from(document.querySelectorAll('button'));
      const before = buttons.slice(
        0,
        buttons.findIndex((button) => row.contains(button)),
      );
      // The last row can take the whole list with it.
      queueMicrotask(() => {
        if (document.activeElement !== document.body) return;
        before.findLast((button) => button.isConnected)?.focus({ preventScroll: true });
      });
    };
  }, []);
  return ref;
}
