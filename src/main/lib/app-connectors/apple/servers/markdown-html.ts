import type * as Mdast from 'mdast';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { unified } from 'unified';

const entities = new Map([
  ['&', '&amp;'],
  ['<', '&lt;'],
  ['>', '&gt;'],
  ['"', '&quot;'],
  ["'", '&#039;'],
]);
const parser = unified().use(remarkParse).use(remarkGfm);

/** Notes reads HTML entities by name only for these characters. */
export function escapeHtml(text: string): string {
  return text.replaceAll(/[&<>"']/g, (character) => entities.get(character)!);
}

/** Converts Markdown to the HTML that Notes keeps. HTML within the Markdown is shown as text. */
export function markdownToHtml(markdown: string): string {
  return renderAll(parser.parse(markdown).children);
}

type Renderers = {
  [Type in Mdast.Nodes['type']]?: (node: Extract<Mdast.Nodes, { type: Type }>) => string;
};

const renderers: Renderers = {
  text: ({ value }) => escapeHtml(value),
  html: ({ value }) => escapeHtml(value),
  break: () => '<br>',
  thematicBreak: () => '<hr>',
  inlineCode: ({ value }) => `<tt>${escapeHtml(value)}</tt>`,
  code: ({ value }) => `<pre>${escapeHtml(value)}</pre>`,
  image: ({ alt }) => escapeHtml(alt ?? ''),
  link: ({ url, children }) => `<a href="${escapeHtml(url)}">${renderAll(children)}</a>`,
  heading: ({ depth, children }) => wrap(`h${depth}`, children),
  paragraph: ({ children }) => wrap('p', children),
  strong: ({ children }) => wrap('b', children),
  emphasis: ({ children }) => wrap('i', children),
  delete: ({ children }) => wrap('s', children),
  blockquote: ({ children }) => wrap('blockquote', children),
  list: ({ ordered, children }) => wrap(ordered ? 'ol' : 'ul', children),
  listItem: renderItem,
  table: ({ children }) => wrap('table', children),
  tableRow: ({ children }) => wrap('tr', children),
  tableCell: ({ children }) => wrap('td', children),
};

function renderAll(nodes: readonly Mdast.Nodes[]): string {
  return nodes.map(render).join('');
}

/** Anything else is reduced to its content. */
function render(node: Mdast.Nodes): string {
  const renderNode = renderers[node.type] as ((node: Mdast.Nodes) => string) | undefined;
  if (renderNode) return renderNode(node);
  return 'children' in node ? renderAll(node.children) : '';
}

/** A paragraph within an item would add an empty line to it. */
function renderItem({ children, checked }: Mdast.ListItem): string {
  const mark = typeof checked === 'boolean' ? `${checked ? '☑' : '☐'} ` : '';
  const content = children.map((child) =>
    child.type === 'paragraph' ? renderAll(child.children) : render(child),
  );
  return `<li>${mark}${content.join('')}</li>`;
}

function wrap(tag: string, children: readonly Mdast.Nodes[]): string {
  return `<${tag}>${renderAll(children)}</${tag}>`;
}
