import * as z from 'zod';
import { isLocalPath } from './local-paths.ts';

/** The user's own file on this machine, as opposed to a copy that we keep. */
const localPathSourceSchema = z.object({
  kind: z.literal('local-path'),
  path: z.string().refine(isLocalPath),
});

const mediaSchema = z
  .object({
    /** By which an annotation names it; unique in its message. */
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
export type FilePart = z.infer<typeof filePartSchema>;
