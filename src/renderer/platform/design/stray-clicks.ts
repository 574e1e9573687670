import type { Dispose } from '#shared/async/disposable.ts';

/**
 * Ignores the second click of a double click when the first has put something else under the pointer. Otherwise a
 * double click on "Send" would also stop the answer, one on "Remove" would remove the next item too, and one that
 * opens a dialog would take the focus from its first field.
 */
export function ignoreStrayClicks(): Dispose {
  let clicked: Element | null = null;
  const check = (event: MouseEvent): void => {
    const button = event.target instanceof Element ? event.target.closest('button, a') : null;
    if (event.detail === 1) clicked = button;
    if (event.detail <= 1 || button === clicked) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const types = ['mousedown', 'click'] as const;
  for (const type of types) window.addEventListener(type, check, true);
  return () => types.forEach((type) => window.removeEventListener(type, check, true));
}
