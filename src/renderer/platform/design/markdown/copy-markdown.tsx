import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { hasLongParagraph } from '#shared/messages/markdown-limits.ts';
import type { CopiedText } from '../copy-button.tsx';
import { keepLineBreaks, mendTree } from './mend-tree.ts';
import { prepareSource } from './prepare-source.ts';

/** Other programs know none of our styles, so a table brings its own lines. */
const cell = { border: '1px solid #999', padding: '4px 8px' };

const components: Components = {
  a: ({ href = '', children }) =>
    /^(?:https?|mailto):/i.test(href) ? <a href={href}>{children}</a> : children,
  // The program that receives it would load the picture, and tell its server about the reader.
  img: ({ alt }) => alt,
  input: ({ checked }) => (checked ? '☑' : '☐'),
  table: ({ children }) => <table style={{ borderCollapse: 'collapse' }}>{children}</table>,
  th: ({ children }) => <th style={cell}>{children}</th>,
  td: ({ children }) => <td style={cell}>{children}</td>,
};

/** Converts Markdown to what other programs show as formatted text, and to a text without marks for all others. */
export function toCopiedText(markdown: string): CopiedText {
  if (hasLongParagraph(markdown)) return { text: markdown };
  const page = document.createElement('div');
  const root = createRoot(page);
  flushSync(() =>
    root.render(
      <ReactMarkdown
        remarkPlugins={[[remarkGfm, { singleTilde: false }], keepLineBreaks, mendTree]}
        components={components}
      >
        {prepareSource(markdown)}
      </ReactMarkdown>,
    ),
  );
  const copied = { html: page.innerHTML, text: blocksToText(page).trim() };
  root.unmount();
  return copied;
}

/** Returns the text of an element that holds blocks, with an empty line between them. */
function blocksToText(parent: Element): string {
  const blocks = [...parent.children].map(blockToText).filter((text) => text.trim());
  return blocks.join('\n\n');
}

function blockToText(block: Element): string {
  switch (block.tagName) {
    case 'UL':
    case 'OL':
      return [...block.children].map((item, index) => itemToText(block, item, index)).join('\n');
    case 'TABLE':
      return [...block.querySelectorAll('tr')]
        .map((row) => [...row.children].map(inlineToText).join('\t'))
        .join('\n');
    case 'PRE':
      return block.textContent.trimEnd();
    case 'BLOCKQUOTE':
    case 'SECTION':
      return blocksToText(block);
    default:
      return inlineToText(block);
  }
}

function itemToText(list: Element, item: Element, index: number): string {
  const first = Number(list.getAttribute('start') ?? 1);
  const mark = list.tagName === 'OL' ? `${first + index}. ` : '• ';
  const inner: string[] = [''];
  for (const node of item.childNodes) {
    const isBlock =
      node instanceof Element && /^(?:P|UL|OL|PRE|TABLE|BLOCKQUOTE)$/.test(node.tagName);
    if (isBlock) inner.push(blockToText(node), '');
    else inner[inner.length - 1] += inlineToText(node);
  }
  const text = inner
    .map((part) => part.trim())
    .filter(Boolean)
    .join('\n');
  return mark + text.replaceAll('\n', `\n${' '.repeat(mark.length)}`);
}

function inlineToText(node: Node): string {
  if (!(node instanceof Element)) return (node.textContent ?? '').replaceAll('\n', ' ');
  if (node.tagName === 'BR') return '\n';
  const text = [...node.childNodes]
    .map(inlineToText)
    .join('')
    .replaceAll(/(?<! ) *\n */g, '\n');
  const address = node.getAttribute('href')?.replace(/^mailto:/, '');
  return address && address !== text ? `${text} (${address})` : text;
}
