import { memo, useState } from 'react';
import { CodeBlock } from './code-block.tsx';
import './markdown.css';
import { Prose } from './prose.tsx';
import { BlockSplitter, type MarkdownBlock } from './split-blocks.ts';
import { isTable, TableBlock } from './table-block.tsx';

interface MarkdownViewProps {
  text: string;
  isGrowing: boolean;
}

export default function MarkdownView({ text, isGrowing }: MarkdownViewProps) {
  const [splitter] = useState(() => new BlockSplitter());
  const blocks = splitter.split(text);
  return blocks.map((block, index) => (
    <Block key={index} block={block} isGrowing={isGrowing && index === blocks.length - 1} />
  ));
}

const Block = memo(function Block({
  block,
  isGrowing,
}: {
  block: MarkdownBlock;
  isGrowing: boolean;
}) {
  if (block.kind === 'prose') {
    const { source } = block;
    const Part = isTable(source) ? TableBlock : Prose;
    return <Part source={source} isGrowing={isGrowing} />;
  }
  return (
    <CodeBlock
      code={block.code}
      language={block.language}
      isGrowing={isGrowing && !block.isClosed}
    />
  );
});
