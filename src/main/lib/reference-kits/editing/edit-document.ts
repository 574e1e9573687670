import * as z from 'zod';
import { referenceKitLabelSchemas } from '#shared/reference-kits/records.ts';
import { REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES, type ReferenceKitDocument } from '../types.ts';
import { ReferenceKitEditError } from './errors.ts';

/** Leaves room for a longer name and for the escapes that pages get. */
export const maxDocumentBytes = REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES / 2;

export const inputSuggestionSchema = z.object({
  name: z.string().trim().min(1).max(200),
  description: z.string().trim().max(2000).default(''),
});

/** What the agent can change in a kit. */
export const referenceKitEditMetadataSchema = z.strictObject({
  name_display: referenceKitLabelSchemas.nameDisplay,
  description: referenceKitLabelSchemas.description,
  recommended_prompt: z.string().max(20_000).optional(),
  input_suggestions: z.array(inputSuggestionSchema).max(50).default([]),
  covers: z.array(z.string().max(1000)).max(20).default([]),
  markdown: z.string(),
});

export type ReferenceKitEditDocument = z.infer<typeof referenceKitEditMetadataSchema>;

/** Returns the editable part of a personal kit. Throws `source_denied` for a market kit. */
export function projectEditDocument({
  frontmatter,
  markdown,
}: Pick<ReferenceKitDocument, 'frontmatter' | 'markdown'>): ReferenceKitEditDocument {
  const { name, name_display: display, description, recommended_prompt: prompt, ext } = frontmatter;
  if (ext.source !== 'personal') {
    throw new ReferenceKitEditError('source_denied', {
      message: 'Only kits that the user has made can be changed, not kits from the market.',
    });
  }
  return referenceKitEditMetadataSchema.parse({
    name_display: display ?? name,
    description,
    ...(prompt?.trim() && { recommended_prompt: prompt }),
    input_suggestions:
      ext.input_suggestions ?? parseRecommendedInputs(frontmatter.recommended_inputs ?? ''),
    covers: (ext.covers ?? []).flatMap(({ path }) => path ?? []),
    markdown,
  });
}

/** Throws "invalid_input" for the text of a document that could not be read again because of its length. */
export function assertReadableLength(raw: string): void {
  if (Buffer.byteLength(raw) <= maxDocumentBytes) return;
  const message = 'The notes are too long. Keep them below 1 MB, and put the rest into files.';
  throw new ReferenceKitEditError('invalid_input', { field: 'markdown', message });
}

/** Reads the older form: one input per line, such as "- Product photo: from the front". */
function parseRecommendedInputs(text: string): { name: string; description: string }[] {
  return text
    .split('\n')
    .map((line) => line.replace(/^\s*(?:[-*•]|\d+[.)、])\s*/, '').trim())
    .filter(Boolean)
    .map((line) => {
      const [, name = line, description = ''] = /^([^:：]+)[:：]\s*(.*)$/.exec(line) ?? [];
      return { name: name.trim(), description };
    });
}
