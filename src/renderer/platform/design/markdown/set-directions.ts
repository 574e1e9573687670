interface Node {
  type: string;
  value?: string;
  children?: Node[];
  data?: { hProperties?: Record<string, unknown> };
}

const rightToLeft =
  /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u;
const blocks = new Set([
  'blockquote',
  'heading',
  'list',
  'listItem',
  'paragraph',
  'table',
  'tableCell',
]);

/** Returns a plugin that lays out each block in the direction of its first letter, with its bullets and columns. */
export function setDirections() {
  return (tree: Node): void => {
    // Few texts need this.
    if (rightToLeft.test(textOf(tree))) setDirection(tree, 'ltr');
  };
}

/** Returns the direction of the text's first letter, or undefined if it has none. */
export function directionOf(text: string): 'rtl' | 'ltr' | undefined {
  const [letter] = /\p{L}/u.exec(text) ?? [];
  if (!letter) return undefined;
  return rightToLeft.test(letter) ? 'rtl' : 'ltr';
}

function setDirection(node: Node, around: string): void {
  const own = blocks.has(node.type) ? directionOf(textOf(node)) : undefined;
  const dir = own ?? around;
  if (dir !== around) node.data = { ...node.data, hProperties: { ...node.data?.hProperties, dir } };
  // The rows of a long table are rendered apart from it, so they begin anew.
  const inside = node.type === 'table' ? 'ltr' : dir;
  for (const child of node.children ?? []) setDirection(child, inside);
}

function textOf({ value = '', children = [] }: Node): string {
  return value + children.map(textOf).join('');
}
