/**
 * Copies the selected formulas as TeX. The browser would copy their characters twice, and most of them on lines of their
 * own. Without a formula it copies as usual.
 */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !event.clipboardData) return;
  const selected = selection.getRangeAt(0);
  const range = selected.cloneRange();
  const first = findFormula(range.startContainer);
  const last = findFormula(range.endContainer);
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);

  const copy = document.createElement('div');
  copy.append(range.cloneContents());
  const formulas = copy.querySelectorAll('.katex');
  if (formulas.length === 0) return;
  for (const formula of formulas) {
    const mark = formula.closest('.katex-display') ? '$$' : '$';
    formula.replaceWith(mark + (formula.querySelector('annotation')?.textContent ?? '') + mark);
  }
  for (const frame of copy.querySelectorAll('iframe')) frame.remove();
  // The browser knows the line breaks only of what is in the page.
  copy.className = 'fixed top-full';
  const { commonAncestorContainer: parent } = range;
  const isContent = (parent instanceof Element ? parent : parent.parentElement)?.closest(
    '.selectable',
  );
  copy.classList.toggle('selectable', Boolean(isContent));
  document.body.append(copy);
  // Between two messages stand their times and buttons.
  const isInterface = (element: Element): boolean =>
    getComputedStyle(element).userSelect === 'none' && !element.querySelector('.selectable');
  for (const element of [...copy.querySelectorAll('*')].filter(isInterface)) element.remove();
  selection.selectAllChildren(copy);
  event.clipboardData.setData('text/plain', selection.toString());
  event.clipboardData.setData('text/html', copy.innerHTML);
  copy.remove();
  selection.removeAllRanges();
  selection.addRange(selected);
  event.preventDefault();
}

function findFormula(node: Node): Element | null | undefined {
  return (node instanceof Element ? node : node.parentElement)?.closest('.katex');
}
