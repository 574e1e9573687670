import * as z from 'zod';
import { utf8Length } from '#shared/messages/json-limits.ts';
import { AppViewError } from './errors.ts';

const maxTextBytes = 131_072;
const maxParts = 64;
const maxExtendedParts = 100;
/** A mention of a skill gives the agent its instructions, which only the user may do. */
const skillMention = '@[skill:';

/** Returns the text that a view hands over. Throws if it has other content, or too much. */
export function standardAppText(parts: readonly { type: string; text?: unknown }[]): string {
  const texts = parts.map(({ type, text }) => {
    if (type === 'text' && typeof text === 'string') return text;
    throw new AppViewError('INVALID_INPUT', 'Standard App supports text content only');
  });
  const text = texts.join('');
  if (parts.length > maxParts || utf8Length(text) > maxTextBytes) {
    throw new AppViewError('INVALID_INPUT', 'Standard App content exceeds limits');
  }
  if (text.includes(skillMention)) {
    throw new AppViewError('INVALID_INPUT', 'Standard App text cannot select privileged skills');
  }
  return text;
}

const referenceMetaSchema = z.strictObject({
  id: z.string().trim().min(1).max(256),
  /** The title that the user sees. */
  name: z.string().trim().min(1).max(256),
  /** The version to replace. Missing for a new reference. */
  expectedVersion: z.int().min(1).optional(),
});

const referenceContentSchema = z.strictObject({
  content: z.array(z.strictObject({ type: z.literal('text'), text: z.string() })).min(1),
  _meta: z.strictObject({ 'nuvikwork/reference': referenceMetaSchema }),
});

export type ReferenceContent = z.infer<typeof referenceContentSchema>;

/** Checks what a view supplies for a reference. `isExtended` allows more parts, and empty ones. */
export function validateReferenceContent(value: unknown, isExtended = false): ReferenceContent {
  const { data } = referenceContentSchema.safeParse(value);
  const isSound =
    data &&
    data.content.length <= (isExtended ? maxExtendedParts : maxParts) &&
    (isExtended || data.content.some(({ text }) => text !== '')) &&
    utf8Length(JSON.stringify(data.content)) <= maxTextBytes;
  if (!isSound) throw new AppViewError('INVALID_INPUT', 'Invalid reference content');
  // The parts are joined, so a mention could begin in one and end in the next.
  if (textOf(data).includes(skillMention)) {
    const message = 'Reference content cannot select privileged skills';
    throw new AppViewError('INVALID_INPUT', message);
  }
  return data;
}

/** Returns the parts of a reference as one text. */
export const textOf = ({ content }: ReferenceContent): string =>
  content.map(({ text }) => text).join('');
