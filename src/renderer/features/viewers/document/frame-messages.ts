import * as z from 'zod';
import {
  annotationTargetSchema,
  type AnnotationTarget,
} from '#renderer/platform/annotations/reference.ts';

export type DocumentFormat = 'docx' | 'xlsx' | 'pptx' | 'pdf';

/** What the window posts to the document frame. */
export type FrameCommand =
  | { type: 'open'; format: DocumentFormat; bytes: Uint8Array<ArrayBuffer> }
  | { type: 'zoom'; zoom: number | 'fit' }
  | { type: 'go-to'; page: number }
  | { type: 'reveal'; target: AnnotationTarget };

/** What a frame posts to the window. The frame renders untrusted files, so each message is validated. */
export const frameReportSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('ready') }),
  z.object({ type: z.literal('shown') }),
  z.object({
    type: z.literal('failed'),
    problem: z.enum(['damaged', 'encrypted', 'tooComplex', 'oldFormat']),
  }),
  z.object({
    type: z.literal('notice'),
    notice: z.enum(['partial', 'scripts', 'uncalculated', 'offline']),
  }),
  z.object({ type: z.literal('pages'), current: z.int().positive(), total: z.int().positive() }),
  z.object({ type: z.literal('zoom'), value: z.number().positive(), fitting: z.boolean() }),
  z.object({ type: z.literal('mark'), target: z.optional(annotationTargetSchema) }),
  z.object({ type: z.literal('link'), url: z.url({ protocol: /^(?:https?|mailto)$/ }) }),
]);

export type FrameReport = z.infer<typeof frameReportSchema>;
export type FrameProblem = Extract<FrameReport, { type: 'failed' }>['problem'];
export type FrameNotice = Extract<FrameReport, { type: 'notice' }>['notice'];
