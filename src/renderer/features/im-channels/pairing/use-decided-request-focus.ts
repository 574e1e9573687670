import { type RefObject, useLayoutEffect, useRef } from 'react';

/**
 * Returns a ref for the row of a request. If the row is removed while it has the focus, as after "Approve", the focus
 * moves to another request, or else to the next heading. It does not move to a button, because a key that is still held
 * down would decide about somebody whom the user has not seen yet.
 */
export function useDecidedRequestFocus(): RefObject<HTMLLIElement | null> {
  const ref = useRef<HTMLLIElement>(null);
  useLayoutEffect(() => {
    const row = ref.current;
    return () => {
      // The row is still in the document here.
      if (!row?.contains(document.activeElement)) return;
      const target = row.nextElementSibling ?? row.previousElementSibling ?? findNextHeading(row);
      if (!(target instanceof HTMLElement)) return;
      target.tabIndex = -1;
      target.focus({ preventScroll: true });
    };
  }, []);
  return ref;
}

function findNextHeading(row: Element): Element | undefined {
  return Array.from(document.querySelectorAll('h2, h3')).find(
    (heading) => row.compareDocumentPosition(heading) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
}
