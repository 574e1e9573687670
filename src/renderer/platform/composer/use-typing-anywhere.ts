import { useEffect, type RefObject } from 'react';

/**
 * Focuses the message box when the user types or pastes while nothing has the focus. That happens when the button that
 * was clicked last has disappeared.
 */
export function useTypingAnywhere(box: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const follow = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): void => {
      if (document.activeElement !== document.body || key.length !== 1) return;
      const isPaste = ctrlKey !== metaKey && key.toLowerCase() === 'v';
      // The key itself still arrives in the box.
      if (!altKey && (isPaste || (!ctrlKey && !metaKey))) box.current?.focus();
    };
    window.addEventListener('keydown', follow);
    return () => window.removeEventListener('keydown', follow);
  }, [box]);
}
