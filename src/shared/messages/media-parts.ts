import * as z from 'zod';
import type { contentImageSchema } from './agent-content-records.ts';
import { isLocalPath } from './local-paths.ts';

/** Marks the user's own local file, as opposed to a copy that we keep. */
const localPathSourceSchema = z.object({
  kind: z.literal('local-path'),
  path: z.string().refine(isLocalPath),
});

export const mediaSchema = z
  .object({
    /** The id by which annotations refer to the attachment. It is unique within its message. */
    clientAttachmentId: z.string().min(1).max(512).optional(),
    filePath: z.string().optional(),
    base64Data: z.string().optional(),
    url: z.string().optional(),
    filename: z.string().optional(),
    mediaType: z.string().optional(),
    resourcePath: z.string().optional(),
    size: z.number().nonnegative().optional(),
    source: localPathSourceSchema.optional(),
  })
  .refine((media) => !media.source || media.source.path === media.filePath);

export const imagePartSchema = z.object({ type: z.literal('data-image'), data: mediaSchema });
export const filePartSchema = z.object({ type: z.literal('data-file'), data: mediaSchema });

export type Media = z.infer<typeof mediaSchema>;
export type ImagePart = z.infer<typeof imagePartSchema>;
/** An image that appears inline in the text, unlike an attached one. */
export type ContentImage = z.infer<typeof contentImageSchema>;
export type FilePart = z.infer<typeof filePartSchema>;
