import { memo, useState } from 'react';
import { hasLongParagraph } from '#shared/messages/markdown-limits.ts';
import { splitText } from '../split-text.ts';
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

/** The window needs some seconds for a text with so many marks. The rest of it is not formatted. */
const maxMarks = 20_000;
/** How many marks take as long as a block does by itself. */
const marksOfBlock = { prose: 5, code: 20 };

export default function MarkdownView({ text, isGrowing, keepsLines }: MarkdownViewProps) {
  const [splitter] = useState(() => new BlockSplitter());
  const blocks = splitter.split(text);
  const plain = findPlain(blocks);
  return blocks.map((block, index) => (
    <Block
      key={index}
      block={block}
      isGrowing={isGrowing && index === blocks.length - 1}
      keepsLines={keepsLines}
      isPlain={plain.has(block)}
    />
  ));
}

const Block = memo(function Block({
  block,
  isGrowing,
  keepsLines,
  isPlain,
}: {
  block: MarkdownBlock;
  isGrowing: boolean;
  keepsLines?: boolean;
  isPlain: boolean;
}) {
  if (isPlain) {
    const text = block.kind === 'prose' ? block.source.trim() : block.code;
    return <p className="whitespace-pre-wrap">{splitText(text)}</p>;
  }
  if (block.kind === 'prose') {
    const { source } = block;
    if (isTable(source)) return <TableBlock source={source} isGrowing={isGrowing} />;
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

/** Returns the blocks that are shown as they are written, because formatting them would take too long. */
function findPlain(blocks: readonly MarkdownBlock[]): Set<MarkdownBlock> {
  const plain = new Set<MarkdownBlock>();
  let count = 0;
  for (const block of blocks) {
    const source = block.kind === 'prose' ? block.source : '';
    // The rows of a table are parsed by themselves.
    const isUnformatted = hasLongParagraph(source) && !isTable(source);
    if (!isUnformatted) count += marksOfBlock[block.kind] + countMarks(source);
    if (isUnformatted || count > maxMarks) plain.add(block);
  }
  return plain;
}

function countMarks(source: string): number {
  const count = (pattern: RegExp): number => source.match(pattern)?.length ?? 0;
  // In formulas, an ampersand begins a cell, which needs some twenty elements.
  return count(/[*_`[<>$|\\]/g) + 5 * count(/&/g);
}
