import type * as Mdast from 'mdast';
import { readPictureTag } from '#shared/markdown-pictures.ts';
import { InputError } from './input-error.ts';

const raised = new Map(
  Array.from('0123456789+-()n', (plain, at) => [plain, '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁽⁾ⁿ'[at]!]),
);
const lowered = new Map(
  Array.from('0123456789+-()', (plain, at) => [plain, '₀₁₂₃₄₅₆₇₈₉₊₋₍₎'[at]!]),
);
const emphasis: Record<string, 'strong' | 'emphasis' | 'delete'> = {
  b: 'strong',
  strong: 'strong',
  i: 'emphasis',
  em: 'emphasis',
  s: 'delete',
  del: 'delete',
};
/** What these show would be lost with them. */
const contentTags = /^(?:table|svg|iframe|video|script|style)$/;
const contentsMark = /^\s*\[{1,2}_?TOC_?\]{1,2}\s*$/i;
const alignedTag =
  /^<(?:(center)|([a-z][a-z\d]*)\b[^>]*\b(?:align=["']?|text-align:\s*)(left|center|right))\b/i;

export type Alignment = 'left' | 'center' | 'right';

declare module 'mdast' {
  interface Data {
    align?: Alignment;
  }
}

/**
 * Replaces what Markdown takes from HTML, and the marks of footnotes, by what every format can show. Throws for what
 * has no equivalent, because it would otherwise be missing or appear as code.
 */
export function simplifyMarkdown(root: Mdast.Root): void {
  const notes = new Map<string, string>();
  const markOf = (identifier: string): string => {
    const mark = notes.get(identifier) ?? raise(String(notes.size + 1));
    notes.set(identifier, mark);
    return mark;
  };
  // A tag can align the text beside it, and everything up to its end further below. One without an end aligns one block.
  let aligned: { align: Alignment; end?: Mdast.Html } | undefined;
  const tags = listTags(root);
  const simplify = (parent: Mdast.Parents): void => {
    const open: string[] = [];
    const simplified = parent.children.map(toPicture).flatMap((node): Mdast.RootContent[] => {
      if (node.type === 'html') {
        const [, center, tag = center, align = center] = alignedTag.exec(node.value) ?? [];
        if (tag && align)
          aligned = { align: align.toLowerCase() as Alignment, end: findEnd(node, tags) };
        else if (aligned?.end === node) aligned = undefined;
        return replaceTag(node.value, open);
      }
      if (aligned) parent.data = { ...parent.data, align: aligned.align };
      if (!aligned?.end && !('children' in node)) aligned = undefined;
      if (node.type === 'footnoteReference') return [toText(markOf(node.identifier))];
      if ('children' in node) simplify(node);
      if (node.type === 'footnoteDefinition') {
        const [first] = node.children;
        if (first?.type === 'paragraph')
          first.children.unshift(toText(`${markOf(node.identifier)} `));
        return node.children;
      }
      if (node.type === 'paragraph' && contentsMark.test(textOf(node))) {
        throw new InputError(
          `${textOf(node)} cannot be written here. Leave the table of contents out: Word inserts one under "References".`,
        );
      }
      return [applyTags(node, open)];
    });
    Object.assign(parent, { children: simplified });
  };
  simplify(root);
}

function listTags(node: Mdast.Nodes): Mdast.Html[] {
  if (node.type === 'html') return [node];
  return 'children' in node ? node.children.flatMap(listTags) : [];
}

/** Returns the tag that ends what `start` begins, if there is one. */
function findEnd(start: Mdast.Html, tags: readonly Mdast.Html[]): Mdast.Html | undefined {
  const { name } = readTag(start.value);
  let depth = 0;
  return tags.slice(tags.indexOf(start)).find(({ value }) => {
    const tag = readTag(value);
    if (tag.name === name) depth += tag.isEnd ? -1 : 1;
    return depth === 0;
  });
}

function readTag(html: string): { name: string; isEnd: boolean } {
  const [, slash, name = ''] = /^<(\/?)([a-z][a-z\d]*)/i.exec(html.toLowerCase()) ?? [];
  return { name, isEnd: slash === '/' };
}

function toPicture(node: Mdast.RootContent): Mdast.RootContent {
  if (node.type !== 'html' || !/^<img\b/i.test(node.value)) return node;
  const { url, alt, width } = readPictureTag(node.value);
  return { type: 'image', url, alt, data: { width } };
}

/** Updates the list of open tags. Only a line break remains of the tag itself. */
function replaceTag(html: string, open: string[]): Mdast.RootContent[] {
  const { name, isEnd } = readTag(html);
  if (contentTags.test(name))
    throw new InputError(`<${name}> cannot be written here. Use Markdown for it, or leave it out.`);
  if (name === 'br') return [{ type: 'break' }];
  if (!isEnd) open.push(name);
  else if (open.includes(name)) open.splice(open.lastIndexOf(name), 1);
  return [];
}

/** Applies the open tags to a node of the text between them. */
function applyTags(node: Mdast.RootContent, open: readonly string[]): Mdast.RootContent {
  return open.reduce((inner, tag) => {
    if (inner.type === 'text' && tag === 'sup') return toText(raise(inner.value));
    if (inner.type === 'text' && tag === 'sub') return toText(translate(inner.value, lowered));
    const type = emphasis[tag];
    return type ? ({ type, children: [inner] } as Mdast.RootContent) : inner;
  }, node);
}

const toText = (value: string): Mdast.Text => ({ type: 'text', value });
const raise = (text: string) => translate(text, raised);
const textOf = (node: Mdast.Paragraph) =>
  node.children.map((child) => ('value' in child ? child.value : 'x')).join('');

/** Uses the small characters of Unicode, which every font for offices has, if there is one for each. */
function translate(text: string, characters: ReadonlyMap<string, string>): string {
  const small = Array.from(text, (character) => characters.get(character));
  return small.includes(undefined) ? text : small.join('');
}
