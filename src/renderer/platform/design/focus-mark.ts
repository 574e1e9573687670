/**
 * Tracks whether the pointer was used last. Browsers also show the focus ring when the focus is restored by
 * script; we show it, and its tooltips, only to keyboard users. See `styles.css`.
 */
export function followPointer(): void {
  const { dataset } = document.documentElement;
  window.addEventListener('pointerdown', () => (dataset.pointer = ''), true);
  window.addEventListener('keydown', () => delete dataset.pointer, true);
}

export function isFocusMarked(element: Element): boolean {
  return (
    !document.documentElement.hasAttribute('data-pointer') && element.matches(':focus-visible')
  );
}
