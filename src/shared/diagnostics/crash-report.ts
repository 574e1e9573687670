import * as z from 'zod';
import { feedbackIdSchema } from './feedback.ts';

/** A report that the user can send because the previous session did not end well. Nothing is sent without them. */
export interface CrashReportOffer {
  /** What crashed: the whole application, or only a page or another part of it. */
  crashed: 'application' | 'part';
  /** When the previous session started, as an ISO time. */
  startedAt: string;
  /** Whether there is a memory dump, which can contain what was on the screen. Ask before including it. */
  hasMemoryDump: boolean;
}

/** What the user wants to send. */
export const crashReportChoiceSchema = z.object({ withMemoryDump: z.boolean() });

export const crashReportSubmissionSchema = crashReportChoiceSchema.extend({
  /** The package that the user has read. Without it, one is collected. */
  packageId: feedbackIdSchema.optional(),
});
