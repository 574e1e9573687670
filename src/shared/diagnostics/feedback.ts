import * as z from 'zod';
import type { FeedbackDeliveryState } from './feedback-timeline.ts';

export const maxFeedbackScreenshots = 5;
export const maxFeedbackDescriptionLength = 10_000;
/** The size of one screenshot after decoding. */
export const maxFeedbackScreenshotBytes = 10 * 1024 * 1024;

/** The id of a feedback or of its timeline. */
export const feedbackIdSchema = z.string().regex(/^[\w-]{1,80}$/);

/** What a diagnostic package should be about. */
export const feedbackPackageRequestSchema = z.object({
  diagnosticId: feedbackIdSchema.optional(),
  /** The conversation that the user selected. */
  conversation: z
    .object({ chatId: z.string().max(200), subChatId: z.string().max(200) })
    .optional(),
  description: z.string().max(maxFeedbackDescriptionLength).optional(),
});
export type FeedbackPackageRequest = z.infer<typeof feedbackPackageRequestSchema>;

/** A diagnostic package that was collected but not sent. */
export interface FeedbackPackage {
  packageId: string;
  fileName: string;
  /** The size of the file in bytes. */
  size: number;
  fileCount: number;
  /** What could not be collected. The package is complete without it. */
  errors: string[];
}

export const feedbackSubmissionSchema = z.object({
  /** The account for which the page was opened. The feedback is refused for another one. */
  accountKey: z.string().max(100),
  diagnosticId: feedbackIdSchema.optional(),
  description: z.string().trim().min(1).max(maxFeedbackDescriptionLength),
  /** Data URLs of PNG, JPEG, GIF or WebP images. */
  screenshots: z
    .array(z.string().max(Math.ceil((maxFeedbackScreenshotBytes * 4) / 3) + 100))
    .max(maxFeedbackScreenshots)
    .default([]),
  /** Without a package, only the description and the screenshots are sent. */
  packageId: feedbackIdSchema.optional(),
  /** Facts for whoever helps, such as the category and the fields of `buildFeedbackIdentityFields`. */
  facts: z.record(z.string().max(64), z.union([z.string().max(500), z.number()])).default({}),
});
export type FeedbackSubmissionRequest = z.input<typeof feedbackSubmissionSchema>;

export interface FeedbackFailureResult {
  success: false;
  pending: false;
  message: string;
  /** The error code, from which a page makes the text that it shows. A full disk is "DISK_FULL". */
  code?: string;
  requestId?: string;
  diagnosticId?: string;
}

/** A successful submission is saved on this computer, and survives a restart. */
export type FeedbackSubmissionResult =
  | {
      success: true;
      /** Whether the delivery was still running when the page was answered. */
      pending: boolean;
      requestId: string;
      diagnosticId?: string;
      state: FeedbackDeliveryState;
      /** The link to the received feedback. */
      url?: string;
    }
  | FeedbackFailureResult;

/** A submitted feedback, as the history shows it. */
export interface FeedbackDeliveryItem {
  requestId: string;
  diagnosticId?: string;
  description: string;
  createdAt: string;
  updatedAt: string;
  state: FeedbackDeliveryState;
  /** "migration", "legacy-completed", "retry-limit", "files" or "rejected". */
  attentionReason?: string;
  canRetry: boolean;
  /** The link to the received feedback. */
  url?: string;
  /**
   * Whether the service keeps the feedback only on this computer, because nobody has named an address for it. Say then:
   * "Saved on this computer. Nobody else has received it".
   */
  isLocalOnly?: boolean;
  /** Whether support has asked for the logs, so that the user has not written the feedback. */
  isLogRequest?: boolean;
}
