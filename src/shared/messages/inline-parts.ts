import * as z from 'zod';
import { isSafeArtifactLinkUrl } from './safe-link.ts';

/**
 * The texts and links of one submission of the editor form a body: the first of them says "start", those
 * directly after it say "continue".
 */
const editorBody = z.enum(['start', 'continue']).optional();

const freeRecord = z.record(z.string(), z.unknown());

/** A piece of streamed text as an engine structured it. */
export const textContentBlockSchema = z.looseObject({
  annotations: z
    .looseObject({ audience: z.array(z.string()).optional(), metadata: freeRecord.optional() })
    .optional(),
  metadata: freeRecord.optional(),
  chunkMetadata: freeRecord.optional(),
});

export const textPartSchema = z.object({
  type: z.literal('text'),
  text: z.string(),
  /** What a person typed or pasted, to be taken as it stands: nothing in it is markup of ours. */
  literal: z.boolean().optional(),
  editorBody,
  /** The streamed block that an assistant's text came from. */
  id: z.string().optional(),
  textContentBlocks: z.array(textContentBlockSchema).optional(),
});

export const linkPartSchema = z.object({
  type: z.literal('link'),
  text: z.string(),
  href: z.string().refine(isSafeArtifactLinkUrl),
  /** Recognised in typed text, so it renders as that text. */
  auto: z.boolean().optional(),
  editorBody,
});

export const inlinePartSchema = z.discriminatedUnion('type', [textPartSchema, linkPartSchema]);

export type TextContentBlock = z.infer<typeof textContentBlockSchema>;
export type TextPart = z.infer<typeof textPartSchema>;
export type InlinePart = z.infer<typeof inlinePartSchema>;
type InlineTextFormat = 'plain' | 'markdown';

/** Only inline parts hold what the user wrote. Stored history may be older than today's rules, so it is checked. */
export function isUserMessageInlinePart(part: unknown): part is InlinePart {
  return inlinePartSchema.safeParse(part).success;
}

export function inlinePartsToText(
  parts: readonly InlinePart[],
  format: InlineTextFormat = 'plain',
): string {
  return parts.map((part) => (format === 'markdown' ? toMarkdown(part) : part.text)).join('');
}

/** The user's words of a message: one line for each editor body. */
export function getUserMessageText(parts: unknown, format: InlineTextFormat = 'plain'): string {
  if (!Array.isArray(parts)) return '';
  const runs: { isBody: boolean; parts: InlinePart[] }[] = [];
  for (const part of parts.filter(isUserMessageInlinePart)) {
    const run = runs.at(-1);
    if (part.editorBody === 'start') runs.push({ isBody: true, parts: [part] });
    else if (run && (!run.isBody || part.editorBody === 'continue')) run.parts.push(part);
    else runs.push({ isBody: false, parts: [part] });
  }
  return runs
    .map((run) =>
      run.isBody ? inlinePartsToText(run.parts, format) : looseText(run.parts, format),
    )
    .join('\n');
}

/**
 * Texts outside an editor body were written one by one, each on its own line, unless links or literal text
 * show that they are the pieces of one line.
 */
function looseText(parts: readonly InlinePart[], format: InlineTextFormat): string {
  if (isComposed(parts)) return inlinePartsToText(parts, format);
  return parts.map((part) => part.text).join('\n');
}

export function isComposed(parts: readonly InlinePart[]): boolean {
  return parts.some((part) => part.type === 'link' || part.literal);
}

function toMarkdown(part: InlinePart): string {
  if (part.type === 'text' || part.auto) return part.text;
  const label = part.text.replace(/[\\`*_[\]<>]/g, '\\$&');
  const target = part.href.replace(
    /[\\()<>]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return `[${label}](${target})`;
}

const markdownLink = /\[((?:[^\\\]]|\\.)*)\]\(((?:[^\\)]|\\.)*)\)/gs;

/** The texts and links that Markdown as written above came from. */
export function parseMarkdownLinks(markdown: string): InlinePart[] {
  const parts: InlinePart[] = [];
  let position = 0;
  const addText = (end: number): void => {
    if (end > position) parts.push({ type: 'text', text: markdown.slice(position, end) });
  };
  for (const match of markdown.matchAll(markdownLink)) {
    const [link, label = '', href] = match;
    if (label === '' || !isSafeArtifactLinkUrl(href)) continue;
    addText(match.index);
    parts.push({ type: 'link', text: label.replace(/\\([\\`*_[\]<>])/g, '$1'), href });
    position = match.index + link.length;
  }
  addText(markdown.length);
  return parts;
}
