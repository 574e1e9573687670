import { Suspense } from 'react';
import { lazyView } from '../lazy-view.tsx';

/** Preloaded by pages that are full of it, so that no text changes its shape. */
export const MarkdownView = lazyView(() => import('./markdown-view.tsx'));

interface MarkdownProps {
  text: string;
  /** The text is still being written: its end is drawn so that it does not change shape later. */
  isGrowing?: boolean;
}

/** Text from people, models and tools, formatted. Nothing in it runs or loads by itself. */
export function Markdown({ text, isGrowing = false }: MarkdownProps) {
  return (
    <div className="markdown selectable text-reading wrap-anywhere">
      <Suspense fallback={<p className="whitespace-pre-wrap">{text}</p>}>
        <MarkdownView text={text} isGrowing={isGrowing} />
      </Suspense>
    </div>
  );
}
