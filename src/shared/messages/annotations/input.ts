import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { JsonValue } from '#shared/json.ts';
import { inlinePartSchema, inlinePartsToText } from '#shared/messages/inline-parts.ts';
import type { Message } from '#shared/messages/message.ts';
import type { MessagePart, UserMessagePart } from '#shared/messages/parts.ts';
import { toInertJson } from './compile.ts';

const materialSchema = z.object({
  id: z.string().min(1),
  type: z.enum(['image', 'file']),
  mediaType: z.string(),
  filename: z.string().optional(),
  /** The path of the copy that the agent can read in its workspace. */
  filePath: z.string(),
  workspaceRoot: z.string(),
  relativePath: z.string(),
  fileVersion: z.string(),
  sizeBytes: z.number().nonnegative(),
});

const contentSchema = z.object({
  sources: z.array(
    z.object({ description: z.string().optional(), content: z.string().optional() }),
  ),
  /** Says what the agent reads: one text in place of the message, or the message with its annotations. */
  projection: z.discriminatedUnion('mode', [
    z.object({ mode: z.literal('replacement'), text: z.string() }),
    z.object({
      mode: z.literal('structured'),
      bodyParts: z.array(inlinePartSchema),
      value: z.object({
        materials: z.array(
          z.object({
            id: z.string(),
            filename: z.string().optional(),
            label: z.string().optional(),
          }),
        ),
        annotations: z.array(z.custom<JsonValue>()),
      }),
    }),
  ]),
  materials: z.array(materialSchema),
  /** The keys of the materials that are sent with the message. */
  materialKeys: z.array(z.string()),
});

/** Annotations as the user approved them. Two records are the same approval when both digests match. */
export const annotationInputSchema = contentSchema.extend({
  candidateDigest: z.string().min(1),
  approvedDigest: z.string().min(1),
});

type AnnotationInputContent = z.infer<typeof contentSchema>;
export type AnnotationInput = z.infer<typeof annotationInputSchema>;
type Projection = AnnotationInput['projection'];

/** Parses a stored record. Throws an error that names the invalid field. */
export function decodeAnnotationInput(value: unknown): AnnotationInput {
  return annotationInputSchema.parse(value);
}

export function sealAnnotationInput(
  content: AnnotationInputContent,
  digest: (value: unknown) => string,
): AnnotationInput {
  const { sources, projection, materials, materialKeys } = content;
  const candidateDigest = digest({ sources, projection, materials });
  const approvedDigest = digest({ candidateDigest, materialKeys });
  return { sources, projection, materials, materialKeys, candidateDigest, approvedDigest };
}

/** Returns the text of an approved input, which the model reads and the user message stores. */
export function getAnnotationApprovalText({ projection }: AnnotationInput): string {
  if (projection.mode === 'replacement') return projection.text;
  const body = inlinePartsToText(projection.bodyParts, 'markdown');
  return [body, toInertJson(projection.value)].filter((text) => text.trim()).join('\n\n');
}

const replacedByAnyProjection = ['text', 'link', 'data-annotation', 'data-annotation-resource'];
const replacedByText = ['pasted-text-content', 'file-content', 'plugin-runtime-reference'];

/** Returns whether an approved input's projection replaces this part. */
export function isReplacedByProjection({ type }: MessagePart, { mode }: Projection): boolean {
  return (
    replacedByAnyProjection.includes(type) ||
    (mode === 'replacement' && replacedByText.includes(type))
  );
}

/** Returns the file paths of the materials that are sent with the message. */
export function chosenMaterialPaths({ materials, materialKeys }: AnnotationInput): string[] {
  return materials.filter(({ id }) => materialKeys.includes(id)).map(({ filePath }) => filePath);
}

/** Returns the user message of an approved input: its text, other attachments and the chosen materials. */
export function annotationInputToMessageParts(
  input: AnnotationInput,
  parts: readonly UserMessagePart[] = [],
): UserMessagePart[] {
  const { projection, materials, materialKeys } = input;
  const kept = parts.filter((part) => !isReplacedByProjection(part, projection));
  const attached = kept.map((part) =>
    part.type === 'data-image' || part.type === 'data-file' ? part.data.filePath : undefined,
  );
  const added = materials
    .filter(({ id, filePath }) => materialKeys.includes(id) && !attached.includes(filePath))
    .map(({ id, type, filePath, mediaType }): UserMessagePart => {
      const named =
        projection.mode === 'structured'
          ? projection.value.materials.find((material) => material.id === id)
          : undefined;
      const data = { filePath, mediaType, ...(named?.filename && { filename: named.filename }) };
      return { type: type === 'image' ? 'data-image' : 'data-file', data };
    });
  return [{ type: 'text', text: getAnnotationApprovalText(input) }, ...kept, ...added];
}

/** Throws if an approved input is reused for another message or changed. Resending it unchanged is allowed. */
export function assertAnnotationMessageIdentity(
  existing: Pick<Message, 'role' | 'metadata'> | undefined,
  input: AnnotationInput,
): void {
  if (!existing) return;
  if (existing.role !== 'user') {
    const reason = 'Annotation message identity belongs to another role';
    throw new AgentCapabilityError('STORAGE_CORRUPTED', reason);
  }
  const stored = annotationInputSchema.safeParse(existing.metadata.annotationInput).data;
  if (!stored) {
    const reason = 'Annotation user message ID is already in use';
    throw new AgentCapabilityError('INVALID_REQUEST', reason);
  }
  if (!isSameApproval(stored, input)) {
    const reason = 'Approved annotation input changed for the same user message';
    throw new AgentCapabilityError('STORAGE_CORRUPTED', reason);
  }
}

export function isSameApproval(a: AnnotationInput, b: AnnotationInput): boolean {
  return a.approvedDigest === b.approvedDigest && a.candidateDigest === b.candidateDigest;
}
