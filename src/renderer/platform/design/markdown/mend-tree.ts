import { invisibleBlank } from './prepare-source.ts';

interface Node {
  type: string;
  value?: string;
  url?: string;
  children?: Node[];
  data?: { hProperties?: { className?: string[] } };
  position?: { start: { offset?: number }; end: { offset?: number } };
}

const cjk = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]`;
const lineBreakWithinCjk = new RegExp(`(?<=${cjk})\\n(?=${cjk})`, 'gu');
const fullWidthPunctuation = /[\u3000-\u303f\uff00-\uffef‘’“”]/;

/** Table cells up to this length, such as names and numbers, do not wrap. */
const shortCell = 20;

/** Returns a plugin that corrects the syntax tree where Markdown's rules differ from what writers intend. */
export function mendTree() {
  return (tree: Node): void => mendChildren(tree);
}

function mendChildren(parent: Node): void {
  if (!parent.children) return;
  parent.children = parent.children.flatMap(mend);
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

function mend(node: Node): Node[] {
  mendChildren(node);
  const { type, value = '' } = node;
  if (type === 'text') {
    node.value = value.replaceAll(invisibleBlank, '').replaceAll(lineBreakWithinCjk, '');
  }
  if (type === 'html' && /^<br\s*\/?>$/i.test(value)) return [{ type: 'break' }];
  if (type === 'link') return splitAutolink(node);
  return [node];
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
