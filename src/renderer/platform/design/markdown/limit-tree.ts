import { splitText } from '../split-text.ts';

interface Node {
  type: string;
  tagName?: string;
  value?: string;
  children?: Node[];
}

/** In elements. A formula needs some six for each level, and the browser can crash on thousands. */
const maxDepth = 200;

/** Returns a plugin that limits what the page must lay out at once: how deep elements nest, and how long a text is. */
export function limitTree() {
  return (tree: Node): void => limit(tree, 0);
}

function limit(node: Node, depth: number): void {
  // A code block reads its text itself, and needs it in one piece.
  if (!node.children || node.tagName === 'pre') return;
  if (depth === maxDepth) node.children = [{ type: 'text', value: textOf(node) }];
  node.children = node.children.flatMap((child) => {
    limit(child, depth + 1);
    if (child.type !== 'text') return [child];
    return [splitText(child.value ?? '')].flat().map((value) => ({ type: 'text', value }));
  });
}

function textOf({ value = '', children = [] }: Node): string {
  return value + children.map(textOf).join('');
}
