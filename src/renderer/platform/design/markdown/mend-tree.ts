import { cjk, restoreText } from './prepare-source.ts';

interface Node {
  type: string;
  value?: string;
  url?: string;
  title?: string | null;
  alt?: string | null;
  /** Names a definition and the references to it. */
  identifier?: string;
  label?: string | null;
  /** Holds an entry for each column of a table. */
  align?: unknown[];
  children?: Node[];
  data?: { hName?: string; hProperties?: { className?: string[] }; hChildren?: Node[] };
  position?: { start: { offset?: number }; end: { offset?: number } };
}

const lineBreakWithinCjk = new RegExp(`(?<=${cjk})\\n(?=${cjk})`, 'gu');
const cjkCharacter = new RegExp(cjk, 'u');
/** Match what stands before and after the asterisk of a multiplication, as in "5*12*2". */
const beforeTimes = /[\p{Script=Latin}\p{N}\p{Sc}%)]$/u;
const afterTimes = /^[\p{Script=Latin}\p{N}\p{Sc}(]/u;
/** In Chinese, emphasised words stand there too. So a product must also follow an equals sign within its sentence. */
const beforeChineseTimes = /[=＝][^=＝\s,;:，、。；：！？]+$/;
const afterChineseTimes = /^[^\s.,;:，、。；：！？]/;
const emphasisMarks: Partial<Record<string, string>> = { emphasis: '*', strong: '**' };

/** Matches the HTML that writers use for what Markdown cannot express. */
const simpleTag = /^<(?:sub|sup|u|kbd|mark)>$/;

/** Nobody reads a table with more columns. */
export const maxColumns = 100;

/** Table cells up to this length, such as names and numbers, do not wrap. */
const shortCell = 20;

/** Returns a plugin that keeps the single line breaks of a text, for example those of a letter's closing. */
export function keepLineBreaks() {
  const keep = (node: Node): void => {
    // A formula has none, and must not get the field.
    if (!node.children) return;
    node.children = node.children.flatMap((child) => {
      keep(child);
      if (child.type !== 'text') return [child];
      const [first = '', ...others] = (child.value ?? '').split('\n');
      const lines = others.flatMap((value) => [{ type: 'break' }, { type: 'text', value }]);
      return [{ ...child, value: first }, ...lines];
    });
  };
  return keep;
}

/** Returns a plugin that corrects the syntax tree where Markdown's rules differ from what writers intend. */
export function mendTree() {
  return (tree: Node): void => {
    restoreTexts(tree);
    mendChildren(tree, new Set(listReferences(tree)));
  };
}

function restoreTexts(node: Node): void {
  for (const field of ['value', 'url', 'title', 'alt', 'label'] as const) {
    const text = node[field];
    if (text) node[field] = restoreText(text);
  }
  // A formula has its text there.
  const shown = node.data?.hChildren ?? [];
  for (const child of [...shown, ...(node.children ?? [])]) restoreTexts(child);
}

function listReferences({ type, identifier = '', children = [] }: Node): string[] {
  const isReference = type === 'linkReference' || type === 'imageReference';
  return [...(isReference ? [identifier] : []), ...children.flatMap(listReferences)];
}

function mendChildren(parent: Node, references: ReadonlySet<string>): void {
  const { type, children } = parent;
  if (!children) return;
  // Missing cells are added up to the last of these. A wide and long table of a few kilobytes would get millions.
  if (parent.align && parent.align.length > maxColumns) parent.align = undefined;
  const start = children[0]?.position?.start.offset ?? 0;
  const end = children.at(-1)?.position?.end.offset ?? 0;
  if (type === 'tableCell' && end - start <= shortCell) {
    parent.data = { hProperties: { className: ['short'] } };
  }
  const mended = children.flatMap((node) => mend(node, references));
  parent.children = joinTags(mended).flatMap(restoreAsterisks);
}

function mend(node: Node, references: ReadonlySet<string>): Node[] {
  mendChildren(node, references);
  const { type, value = '', url = '', identifier = '' } = node;
  if (type === 'text') node.value = value.replaceAll(lineBreakWithinCjk, '');
  if (type === 'html' && /^<br\s*\/?>$/i.test(value)) return [{ type: 'break' }];
  // Writers hide comments in definitions of "#" or nothing.
  const isComment = url === '' || url === '#';
  if (type === 'definition' && !isComment && !references.has(identifier))
    return [toParagraph(node)];
  return [node];
}

/** Renders what stands between two simple tags, as in "CO<sub>2</sub>". Other HTML stays text. */
function joinTags(nodes: readonly Node[]): Node[] {
  const joined: Node[] = [];
  let start = -1;
  for (const node of nodes) {
    const tag = node.type === 'html' ? (node.value ?? '') : '';
    if (tag && tag === joined[start]?.value?.replace('<', '</')) {
      const [, ...children] = joined.splice(start);
      joined.push({ type: 'tag', data: { hName: tag.slice(2, -1) }, children });
      start = -1;
    } else {
      if (simpleTag.test(tag)) start = joined.length;
      joined.push(node);
    }
  }
  return joined;
}

/** Markdown reads the middle of a multiplication as emphasis, and would drop its asterisks. */
function restoreAsterisks(node: Node, index: number, siblings: readonly Node[]): Node[] {
  const { type, children = [] } = node;
  const value = emphasisMarks[type];
  if (value === undefined) return [node];
  const [before = '', after = ''] = [siblings[index - 1]?.value, siblings[index + 1]?.value];
  const hasCjk = [before.at(-1), ...children.map((child) => child.value), after[0]].some((text) =>
    cjkCharacter.test(text ?? ''),
  );
  const isProduct = hasCjk
    ? type === 'emphasis' &&
      afterChineseTimes.test(after) &&
      beforeChineseTimes.test(textOf(siblings.slice(0, index)))
    : beforeTimes.test(before) && afterTimes.test(after);
  if (!isProduct) return [node];
  const mark: Node = { type: 'text', value };
  return [mark, ...children, mark];
}

function textOf(nodes: readonly Node[]): string {
  return nodes.map(({ value = '', children = [] }) => value + textOf(children)).join('');
}

/** Shows a definition that nothing refers to, such as a line of a list of sources or of a dialogue. */
function toParagraph({ label, url = '', title }: Node): Node {
  const text = (value: string): Node => ({ type: 'text', value });
  const address = /^https?:/i.test(url) ? { type: 'link', url, children: [text(url)] } : text(url);
  const rest = title ? [text(` "${title}"`)] : [];
  return { type: 'paragraph', children: [text(`[${label}]: `), address, ...rest] };
}
