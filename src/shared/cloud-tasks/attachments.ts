import * as z from 'zod';
import { cloudIdSchema } from './cloud-records.ts';

/** How many files one draft, task or call may hold. */
export const CLOUD_ATTACHMENT_COUNT_LIMIT = 50;
/** How many places in answers and files one message may mark. */
export const CLOUD_ANNOTATION_COUNT_LIMIT = 10;
export const CLOUD_ATTACHMENT_SIZE_LIMIT = 512 * 1024 * 1024;

/** The place that an attachment belongs to. */
export const cloudAttachmentContextSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('create'), draftId: cloudIdSchema }),
  z.strictObject({ kind: z.literal('task'), taskId: cloudIdSchema }),
  z.strictObject({ kind: z.literal('draft-annotation'), draftId: cloudIdSchema }),
  z.strictObject({
    kind: z.literal('annotation'),
    taskId: cloudIdSchema,
    annotationId: cloudIdSchema,
    version: z.int().nonnegative(),
    imageId: cloudIdSchema,
    incarnation: cloudIdSchema.optional(),
  }),
  z.strictObject({
    kind: z.literal('material'),
    deviceId: cloudIdSchema,
    taskId: cloudIdSchema,
    sourceKey: cloudIdSchema,
    materialId: cloudIdSchema,
    incarnation: cloudIdSchema,
    version: z.int().nonnegative(),
  }),
]);
export type CloudAttachmentContext = z.infer<typeof cloudAttachmentContextSchema>;

/** Why a file cannot be attached. Pages choose their text by it. */
export const cloudAttachmentSelectionReasonSchema = z.enum([
  'count-limit',
  'invalid-name',
  'not-regular-file',
  'symlink',
  'empty-file',
  'size-limit',
  'file-changed',
  'file-unavailable',
  'access-denied',
  'auth-required',
]);
export type CloudAttachmentSelectionReason = z.infer<typeof cloudAttachmentSelectionReasonSchema>;

/** An attachment as pages see it. */
export interface CloudAttachment {
  id: string;
  name: string;
  /** "unknown" means that the upload may have completed. */
  status: 'selected' | 'ready' | 'failed' | 'unknown' | 'removed';
  /** From 0 to 100. */
  progress: number;
  errorCode?: string;
}
