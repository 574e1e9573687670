import type { Dispose } from '#shared/async/disposable.ts';

const selectable =
  'input, textarea, [contenteditable="true"], [contenteditable=""], .floating-task-quote';

/** Keeps the text of a floating surface from being selected while the user drags it, except in fields and quotes. */
export function installFloatingTextSelection(
  page: Document,
  getRoot: () => HTMLElement | null,
): Dispose {
  const view = page.defaultView;
  const clear = (): void => {
    const root = getRoot();
    const selection = page.getSelection();
    if (!root || !selection || selection.isCollapsed || !selection.containsNode(root, true)) return;
    const start = elementOf(selection.anchorNode);
    if (!start?.closest(selectable)) selection.removeAllRanges();
  };
  const onSelectStart = (event: Event): void => {
    if (elementOf(event.target)?.closest(selectable)) return;
    event.preventDefault();
    page.getSelection()?.removeAllRanges();
  };
  const onDragStart = (event: Event): void => {
    if (event.target === getRoot()) event.preventDefault();
  };
  page.addEventListener('selectstart', onSelectStart, true);
  page.addEventListener('dragstart', onDragStart);
  page.addEventListener('selectionchange', clear);
  view?.addEventListener('blur', clear);
  clear();
  return () => {
    page.removeEventListener('selectstart', onSelectStart, true);
    page.removeEventListener('dragstart', onDragStart);
    page.removeEventListener('selectionchange', clear);
    view?.removeEventListener('blur', clear);
  };
}

function elementOf(target: EventTarget | Node | null): Element | null {
  if (target instanceof Element) return target;
  return target instanceof Node ? target.parentElement : null;
}
