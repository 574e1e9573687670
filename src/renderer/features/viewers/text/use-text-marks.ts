import { useEffect, useRef } from 'react';
import { maxQuoteLength } from '#renderer/platform/annotations/reference.ts';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';

/** Reports the text that is selected inside the returned element, and scrolls to a focused annotation. */
export function useTextMarks({ focused, onMark }: Pick<FileViewerProps, 'focused' | 'onMark'>) {
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const report = (): void => {
      const selection = getSelection();
      // Moving on to the comment field must not drop the mark.
      if (!selection || !root.current?.contains(selection.anchorNode)) return;
      const quote = selection.toString().trim().slice(0, maxQuoteLength);
      onMark(quote ? { kind: 'text', referenceSpace: 'rendered-text', quote } : undefined);
    };
    document.addEventListener('selectionchange', report);
    return () => document.removeEventListener('selectionchange', report);
  }, [onMark]);
  useEffect(() => {
    if (focused?.target.kind !== 'text' || !root.current) return undefined;
    const range = findText(root.current, focused.target.quote.split(/[\n\t]/, 1)[0]!);
    if (!range) return undefined;
    range.startContainer.parentElement?.scrollIntoView({ block: 'center' });
    CSS.highlights.set('annotation', new Highlight(range));
    return () => void CSS.highlights.delete('annotation');
  }, [focused]);
  return root;
}

function findText(root: HTMLElement, text: string): Range | undefined {
  const start = root.textContent.indexOf(text);
  if (start < 0) return undefined;
  const range = new Range();
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let offset = 0; walker.nextNode(); offset += (walker.currentNode as Text).length) {
    const node = walker.currentNode as Text;
    if (offset <= start && start < offset + node.length) range.setStart(node, start - offset);
    if (start + text.length > offset + node.length) continue;
    range.setEnd(node, start + text.length - offset);
    break;
  }
  return range;
}
