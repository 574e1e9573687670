import * as z from 'zod/mini';
import type { contentImageSchema } from './agent-content-records.ts';
import { isLocalPath } from './local-paths.ts';

/** Marks the user's own local file, as opposed to a copy that we keep. */
const localPathSourceSchema = z.object({
  kind: z.literal('local-path'),
  path: z.string().check(z.refine(isLocalPath)),
});

export const mediaSchema = z
  .object({
    /** The id by which annotations refer to the attachment. It is unique within its message. */
    clientAttachmentId: z.optional(z.string().check(z.minLength(1), z.maxLength(512))),
    filePath: z.optional(z.string()),
    base64Data: z.optional(z.string()),
    url: z.optional(z.string()),
    filename: z.optional(z.string()),
    mediaType: z.optional(z.string()),
    resourcePath: z.optional(z.string()),
    size: z.optional(z.number().check(z.nonnegative())),
    source: z.optional(localPathSourceSchema),
  })
  .check(z.refine((media) => !media.source || media.source.path === media.filePath));

export const imagePartSchema = z.object({ type: z.literal('data-image'), data: mediaSchema });
export const filePartSchema = z.object({ type: z.literal('data-file'), data: mediaSchema });

export type Media = z.infer<typeof mediaSchema>;
export type ImagePart = z.infer<typeof imagePartSchema>;
/** An image that appears inline in the text, unlike an attached one. */
export type ContentImage = z.infer<typeof contentImageSchema>;
export type FilePart = z.infer<typeof filePartSchema>;
