import * as z from 'zod/mini';
import { isSafeArtifactLinkUrl } from './safe-link.ts';

/**
 * The texts and links of one editor submission form a body: the first is marked "start" and the rest "continue".
 */
const editorBody = z.optional(z.enum(['start', 'continue']));

const freeRecord = z.record(z.string(), z.unknown());

/** A piece of streamed text as an engine structured it. */
export const textContentBlockSchema = z.looseObject({
  annotations: z.optional(
    z.looseObject({ audience: z.optional(z.array(z.string())), metadata: z.optional(freeRecord) }),
  ),
  metadata: z.optional(freeRecord),
  chunkMetadata: z.optional(freeRecord),
});

export const textPartSchema = z.object({
  type: z.literal('text'),
  text: z.string(),
  /** Marks text that the user typed or pasted. It is never interpreted as our markup. */
  literal: z.optional(z.boolean()),
  /** Marks what somebody else has written, and the sender of the message only quotes or forwards. */
  quoted: z.optional(z.boolean()),
  /** Marks what the user has pasted or taken over from a suggestion. They have sent it, but not said it. */
  pasted: z.optional(z.boolean()),
  /** How people read a reference whose token holds only a technical name. The text is that token. */
  label: z.optional(z.string()),
  editorBody,
  /** The streamed block that an assistant's text came from. */
  id: z.optional(z.string()),
  textContentBlocks: z.optional(z.array(textContentBlockSchema)),
});

export const linkPartSchema = z.object({
  type: z.literal('link'),
  text: z.string(),
  href: z.string().check(z.refine(isSafeArtifactLinkUrl)),
  /** Marks a link that was recognised in typed text, which renders as that text. */
  auto: z.optional(z.boolean()),
  editorBody,
});

export const inlinePartSchema = z.discriminatedUnion('type', [textPartSchema, linkPartSchema]);

export type TextContentBlock = z.infer<typeof textContentBlockSchema>;
export type TextPart = z.infer<typeof textPartSchema>;
export type InlinePart = z.infer<typeof inlinePartSchema>;
type InlineTextFormat = 'plain' | 'markdown';

/** Returns whether a part is valid inline text or a safe link. Stored history may predate the current rules. */
export function isUserMessageInlinePart(part: unknown): part is InlinePart {
  return inlinePartSchema.safeParse(part).success;
}

export function inlinePartsToText(
  parts: readonly InlinePart[],
  format: InlineTextFormat = 'plain',
): string {
  return parts.map((part) => (format === 'markdown' ? toMarkdown(part) : part.text)).join('');
}

/** Returns the user's text in a message, with one line per editor body. */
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
 * Joins parts outside an editor body with line breaks, unless links or literal text show that they form one
 * line.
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
