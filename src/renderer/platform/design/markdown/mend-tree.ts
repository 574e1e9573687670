import { invisibleBlank } from './prepare-source.ts';

interface Node {
  type: string;
  value?: string;
  url?: string;
  title?: string | null;
  /** Names a definition and the references to it. */
  identifier?: string;
  label?: string | null;
  children?: Node[];
  data?: { hProperties?: { className?: string[] } };
  position?: { start: { offset?: number }; end: { offset?: number } };
}

const cjk = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]`;
const lineBreakWithinCjk = new RegExp(`(?<=${cjk})\\n(?=${cjk})`, 'gu');
const cjkCharacter = new RegExp(cjk, 'u');
const fullWidthPunctuation = /[\u3000-\u303f\uff00-\uffef‘’“”]/;

/** Match what stands before and after the asterisk of a multiplication, as in "5*12*2". */
const beforeTimes = /[\p{Script=Latin}\p{N}\p{Sc}%)]$/u;
const afterTimes = /^[\p{Script=Latin}\p{N}\p{Sc}(]/u;
/** In Chinese, emphasised words stand there too. So a product must also follow an equals sign within its sentence. */
const beforeChineseTimes = /[=＝][^\s,;:，、。；：！？]+$/;
const afterChineseTimes = /^[^\s.,;:，、。；：！？]/;
const emphasisMarks: Partial<Record<string, string>> = { emphasis: '*', strong: '**' };

/** Table cells up to this length, such as names and numbers, do not wrap. */
const shortCell = 20;

/** Returns a plugin that corrects the syntax tree where Markdown's rules differ from what writers intend. */
export function mendTree() {
  return (tree: Node): void => mendChildren(tree, new Set(listReferences(tree)));
}

function listReferences({ type, identifier = '', children = [] }: Node): string[] {
  const isReference = type === 'linkReference' || type === 'imageReference';
  return [...(isReference ? [identifier] : []), ...children.flatMap(listReferences)];
}

function mendChildren(parent: Node, references: ReadonlySet<string>): void {
  if (!parent.children) return;
  parent.children = parent.children
    .flatMap((node) => mend(node, references))
    .flatMap(restoreAsterisks);
  const [only, ...others] = parent.children;
  const end = (others.at(-1) ?? only)?.position?.end.offset ?? 0;
  const length = end - (only?.position?.start.offset ?? 0);
  if (parent.type === 'tableCell' && length <= shortCell) {
    parent.data = { hProperties: { className: ['short'] } };
  }
  // A double-dollar formula that fills its paragraph is display math.
  const isDisplayMath = only?.type === 'inlineMath' && length >= (only.value?.length ?? 0) + 4;
  if (parent.type === 'paragraph' && others.length === 0 && isDisplayMath) {
    only.data = { ...only.data, hProperties: { className: ['language-math', 'math-display'] } };
  }
}

function mend(node: Node, references: ReadonlySet<string>): Node[] {
  mendChildren(node, references);
  const { type, value = '', url = '', identifier = '' } = node;
  if (type === 'text') {
    node.value = value.replaceAll(invisibleBlank, '').replaceAll(lineBreakWithinCjk, '');
  }
  if (type === 'html' && /^<br\s*\/?>$/i.test(value)) return [{ type: 'break' }];
  if (type === 'link') return splitAutolink(node);
  // Writers hide comments in definitions of "#" or nothing.
  const isComment = url === '' || url === '#';
  if (type === 'definition' && !isComment && !references.has(identifier))
    return [toParagraph(node)];
  return [node];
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

/** Ends an autolink before Chinese or Japanese sentence punctuation. */
function splitAutolink(link: Node): Node[] {
  const [text] = link.children ?? [];
  const address = text?.value ?? '';
  const end = address.search(fullWidthPunctuation);
  if (end < 1 || !/^(?:https?:\/\/|www\.)/.test(address)) return [link];
  const url = address.startsWith('www.') ? `http://${address}` : address;
  if (link.url !== url) return [link];
  const shortened = { ...link, url: url.slice(0, end - address.length) };
  shortened.children = [{ type: 'text', value: address.slice(0, end) }];
  return [shortened, { type: 'text', value: address.slice(end) }];
}
