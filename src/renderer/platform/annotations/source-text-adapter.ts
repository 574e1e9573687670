import { useCallback, useMemo, useRef } from 'react';
import type { AnnotationTarget, PreviewReference } from './reference.ts';

export interface TextSpan {
  from: number;
  to: number;
}

/** The component that displays a source text. */
interface SourceTextContent {
  element: HTMLElement;
  rectsOf: (span: TextSpan) => DOMRect[];
}

/** Returns where the target lies in the source text, if the text there still equals its quote. */
export function findQuotedSpan(text: string, target: AnnotationTarget): TextSpan | undefined {
  if (target.kind !== 'text' || target.referenceSpace !== 'source-text') return undefined;
  const { start, quote } = target;
  if (start === undefined || !text.startsWith(quote, start)) return undefined;
  return { from: start, to: start + quote.length };
}

/** Lets annotations point into a source text. The view highlights `focusedSpan` and reports its content. */
export function useSourceTextAnnotationAdapter(
  sourceId: string,
  text: string,
  focused: PreviewReference | undefined,
) {
  const rootRef = useRef<HTMLDivElement>(null);
  const content = useRef<SourceTextContent>(undefined);
  const observeContent = useCallback((shown: SourceTextContent | undefined) => {
    content.current = shown;
  }, []);
  const focusedSpan = useMemo(
    () => (focused?.source.id === sourceId ? findQuotedSpan(text, focused.target) : undefined),
    [sourceId, text, focused],
  );
  const adapter = useMemo(
    () => ({
      getContentElement: () => content.current?.element,
      getSelection: () => undefined,
      getTargetRects(target: AnnotationTarget): DOMRect[] {
        const span = findQuotedSpan(text, target);
        return (span && content.current?.rectsOf(span)) ?? [];
      },
    }),
    [text],
  );
  return { rootRef, observeContent, focusedSpan, adapter };
}
