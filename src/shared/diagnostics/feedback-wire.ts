import * as z from 'zod';
import { feedbackIdSchema, maxFeedbackScreenshots } from './feedback.ts';

/** Where the feedback service opens an upload. Everything else of one feedback is below `<path>/<request id>`. */
export const feedbackPath = '/api/v1/feedback';

export const feedbackArchiveName = 'diagnose.zip';
export const feedbackImageNamePattern = /^image-[0-4]\.(?:png|jpg|jpeg|gif|webp)$/;

const digest = z.string().regex(/^[\da-f]{64}$/i);
const size = z.int().positive();

/** What opens an upload. The same request id always means the same feedback. */
export const feedbackOpeningSchema = z.object({
  request_id: feedbackIdSchema,
  file_name: z.literal(feedbackArchiveName),
  file_size: size,
  file_sha256: digest,
  description: z.string(),
  /** A JSON text with facts for whoever helps. */
  extra: z.string(),
  ide_type: z.string(),
  ide_version: z.string(),
  plugin_version: z.string(),
  user_id: z.string().optional(),
  org_id: z.string().optional(),
  user_name: z.string().optional(),
  /** The addresses of screenshots that an earlier version has uploaded, joined by commas. */
  img_urls: z.string().optional(),
  images: z
    .array(z.object({ name: z.string().regex(feedbackImageNamePattern), size, sha256: digest }))
    .max(maxFeedbackScreenshots),
  /** Whether the files go straight to the storage or through the service. */
  chain: z.enum(['direct', 'legacy']),
});
export type FeedbackOpening = z.infer<typeof feedbackOpeningSchema>;

/** How far the service has come with a feedback. */
export const feedbackProgressSchema = z.object({
  /** "processing": all files are there, but the recipient has not confirmed them yet. */
  state: z.enum(['uploading', 'processing', 'received']),
  files: z.array(
    z.object({
      name: z.string(),
      /** The bytes that have arrived. The upload continues behind them. */
      received: z.int().nonnegative(),
      /** Where the file goes, for the chain "direct". The address itself is the permission. */
      upload_url: z.url().optional(),
      /** The address of a complete screenshot. */
      url: z.string().optional(),
    }),
  ),
  /** The page of the received feedback. */
  url: z.string().optional(),
  /** Nobody has named an address for feedback, so the service keeps it on this computer. */
  is_local_only: z.boolean().optional(),
});
export type FeedbackProgress = z.infer<typeof feedbackProgressSchema>;

/** What the local service says about feedback before anything is sent. */
export const feedbackRecipientSchema = z.object({ is_local_only: z.boolean() });

/** Returns whether a later attempt would be refused as well. */
export function isLastingRefusal(status: number): boolean {
  return status < 500 && ![408, 425, 429].includes(status);
}
