import { Suspense } from 'react';
import { lazyView } from '../lazy-view.tsx';
import { splitText } from '../split-text.ts';

/** Pages that show much Markdown preload this view, so that their text does not reflow. */
export const MarkdownView = lazyView(() => import('./markdown-view.tsx'));

interface MarkdownProps {
  text: string;
  /** True while the text is streaming. Its unfinished end is rendered so that it will not reflow. */
  isGrowing?: boolean;
  /** True for messages, whose lines end where their writer wants. Documents wrap their lines at any place. */
  keepsLines?: boolean;
}

/** Renders untrusted Markdown. It never runs scripts or loads remote content by itself. */
export function Markdown({ text, isGrowing = false, keepsLines }: MarkdownProps) {
  return (
    <div className="markdown selectable text-reading wrap-anywhere">
      <Suspense fallback={<p className="whitespace-pre-wrap">{splitText(text)}</p>}>
        <MarkdownView text={text} isGrowing={isGrowing} keepsLines={keepsLines} />
      </Suspense>
    </div>
  );
}
