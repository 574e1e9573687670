/**
 * Browsers also mark what gets the focus back by itself, as after a menu. Here only people who use the keyboard
 * see the mark, and the explanations that come with it; see `styles.css`.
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
