import { memo, useMemo } from 'react';

const linesTogether = 40;

interface CodeLinesProps {
  /** The highlighted prefix, as safe HTML that contains only spans. */
  html: string;
  /** The code that is not highlighted yet. */
  rest: string;
}

/** Renders code in chunks of lines, so that the browser lays out only the last chunk while it grows. */
export function CodeLines({ html, rest }: CodeLinesProps) {
  const coloured = useMemo(() => closeSpans(cutLines(html)), [html]);
  return (
    <>
      {/* A line may be only partly highlighted, so the two halves at the boundary are inline. */}
      {coloured.map((piece, index) => (
        <ColouredLines key={index} html={piece} isBlock={index < coloured.length - 1} />
      ))}
      {cutLines(rest).map((piece, index) => (
        <PlainLines key={index} text={piece} isBlock={index > 0} />
      ))}
    </>
  );
}

const ColouredLines = memo(function ColouredLines(props: { html: string; isBlock: boolean }) {
  const { html, isBlock } = props;
  return (
    <span className={isBlock ? 'block' : undefined} dangerouslySetInnerHTML={{ __html: html }} />
  );
});

const PlainLines = memo(function PlainLines(props: { text: string; isBlock: boolean }) {
  return <span className={props.isBlock ? 'block' : undefined}>{props.text}</span>;
});

function cutLines(text: string): string[] {
  return text.match(new RegExp(`(?:[^\\n]*\\n){${linesTogether}}|[^]+$`, 'g')) ?? [];
}

/** Closes the spans that are open at the end of each chunk and reopens them in the next. */
function closeSpans(pieces: readonly string[]): string[] {
  const open: string[] = [];
  return pieces.map((piece) => {
    const start = open.join('');
    for (const [tag] of piece.matchAll(/<\/?span[^<>]*>/g)) {
      if (tag === '</span>') open.pop();
      else open.push(tag);
    }
    return start + piece + '</span>'.repeat(open.length);
  });
}
