import { memo, useState } from 'react';
import { CodeBlock } from './code-block.tsx';
import './markdown.css';
import { Prose } from './prose.tsx';
import { BlockSplitter, type MarkdownBlock } from './split-blocks.ts';
import { isTable, TableBlock } from './table-block.tsx';

interface MarkdownViewProps {
  text: string;
  isGrowing: boolean;
  keepsLines?: boolean;
}

/** In characters. The parser would need seconds or minutes for a longer paragraph with many marks. */
const longestParagraph = 8000;
const startOfParagraph = /\n(?=[ \t>]*(?:\n|[-*+#|]|\d+[.)]))/;

export default function MarkdownView({ text, isGrowing, keepsLines }: MarkdownViewProps) {
  const [splitter] = useState(() => new BlockSplitter());
  const blocks = splitter.split(text);
  return blocks.map((block, index) => (
    <Block
      key={index}
      block={block}
      isGrowing={isGrowing && index === blocks.length - 1}
      keepsLines={keepsLines}
    />
  ));
}

const Block = memo(function Block({
  block,
  isGrowing,
  keepsLines,
}: {
  block: MarkdownBlock;
  isGrowing: boolean;
  keepsLines?: boolean;
}) {
  if (block.kind === 'prose') {
    const { source } = block;
    if (isTable(source)) return <TableBlock source={source} isGrowing={isGrowing} />;
    // Nobody writes such a paragraph by hand; it is data or a log.
    if (hasLongParagraph(source)) return <p className="whitespace-pre-wrap">{source.trim()}</p>;
    return <Prose source={source} isGrowing={isGrowing} keepsLines={keepsLines} />;
  }
  return (
    <CodeBlock
      code={block.code}
      language={block.language}
      isGrowing={isGrowing && !block.isClosed}
    />
  );
});

export function hasLongParagraph(source: string): boolean {
  return (
    source.length > longestParagraph &&
    source.split(startOfParagraph).some(({ length }) => length > longestParagraph)
  );
}
