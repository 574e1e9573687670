import type { RichTextDocument, RichTextNode } from '../plugins/rich-text.ts';

export type RichTextMode = 'markdown' | 'plain-text';

/** Returns the document as text, with a blank line between its blocks. */
export function renderPortableRichText(
  { children }: Pick<RichTextDocument, 'children'>,
  mode: RichTextMode,
): string {
  return children.map((child) => renderNode(child, mode)).join('\n\n');
}

/** `depth` counts the lists around the node. */
export function renderNode(node: RichTextNode, mode: RichTextMode, depth = 0): string {
  const isMarkdown = mode === 'markdown';
  switch (node.type) {
    case 'paragraph':
    case 'list-item':
      return renderChildren(node.children, mode, depth);
    case 'text':
      return isMarkdown ? renderStyledText(node) : node.text;
    case 'link': {
      const label = renderChildren(node.children, mode, depth) || node.url;
      return isMarkdown ? `[${label}](${node.url})` : `${label} (${node.url})`;
    }
    case 'code':
      return isMarkdown ? `\`\`\`${node.language ?? ''}\n${node.text}\n\`\`\`` : node.text;
    case 'list': {
      const indentation = isMarkdown ? '  '.repeat(depth) : '';
      const lines = node.items.map((item, index) => {
        const marker = node.ordered ? `${index + 1}.` : '-';
        return `${indentation}${marker} ${renderNode(item, mode, depth + 1)}`;
      });
      return lines.join('\n');
    }
    case 'quote': {
      const text = renderChildren(node.children, mode, depth);
      return isMarkdown ? text.replaceAll(/^/gm, '> ') : text;
    }
  }
}

/** A block inside a list item or quote starts on a line of its own, or it would run into the text before it. */
function renderChildren(
  children: readonly RichTextNode[],
  mode: RichTextMode,
  depth: number,
): string {
  return children.reduce((text, child) => {
    const isBlock = child.type === 'list' || child.type === 'quote' || child.type === 'paragraph';
    return `${text}${isBlock && text ? '\n' : ''}${renderNode(child, mode, depth)}`;
  }, '');
}

function renderStyledText({
  text,
  bold,
  italic,
  strike,
}: Extract<RichTextNode, { type: 'text' }>): string {
  let styled = text;
  if (bold) styled = `**${styled}**`;
  if (italic) styled = `*${styled}*`;
  if (strike) styled = `~~${styled}~~`;
  return styled;
}
