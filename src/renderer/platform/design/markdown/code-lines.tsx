import { memo, useMemo } from 'react';

const linesTogether = 40;

interface CodeLinesProps {
  /** What is coloured already: safe HTML of nothing but spans. */
  html: string;
  /** The code after it. */
  rest: string;
}

/** Code in blocks of lines, so that the browser lays out no more than the last ones when it grows. */
export function CodeLines({ html, rest }: CodeLinesProps) {
  const coloured = useMemo(() => closeSpans(cutLines(html)), [html]);
  return (
    <>
      {/* One line can be coloured at its beginning only: there, the two parts are no blocks. */}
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

/** Spans that go on in the next piece end with this one and begin again. */
function closeSpans(pieces: readonly string[]): string[] {
  const open: string[] = [];
  return pieces.map((piece) => {
    const start = open.join('');
    for (const [tag] of piece.matchAll(/<\/?span[^>]*>/g)) {
      if (tag === '</span>') open.pop();
      else open.push(tag);
    }
    return start + piece + '</span>'.repeat(open.length);
  });
}
