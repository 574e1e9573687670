import * as z from 'zod';
import { readFeedbackIdentityFields } from '#main/lib/diagnostics/feedback-dialog/identity-fields.ts';
import {
  listPackagedFiles,
  readPackagedText,
} from '#main/lib/diagnostics/feedback-dialog/package-reader.ts';
import { getFeedbackPackages } from '#main/lib/diagnostics/feedback/packages.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { feedbackIdSchema } from '#shared/diagnostics/feedback.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { FEEDBACK_EVENTS } from '#shared/tracking-events/feedback.ts';
import { publicProcedure } from './trpc.ts';

const attitude = z.enum(['like', 'dislike', 'none']).optional();
const packageSchema = z.object({ packageId: feedbackIdSchema });

const eventSchema = z.object({
  event_type: z.enum(FEEDBACK_EVENTS),
  action: z.string().max(40).optional(),
  feedback_target: z.enum(['turn', 'artifact']).optional(),
  attitude,
  previous_attitude: attitude,
});

/** The procedures of the `auth` router that only the page's feedback screens call. */
export const feedbackDialogProcedures = {
  /** Returns false for a product that was made for a customer who wants no feedback. */
  isFeedbackOffered: publicProcedure.query(() => AppProfile.feedback.isOffered()),

  /** Lists what a collected package contains, so that the user can read it before it is sent. */
  feedbackPackageFiles: publicProcedure
    .input(packageSchema)
    .query(({ input }) => listPackagedFiles(getFeedbackPackages().getFile(input.packageId))),

  feedbackPackageText: publicProcedure
    .input(packageSchema.extend({ name: z.string().max(1000) }))
    .query(({ input }) =>
      readPackagedText(getFeedbackPackages().getFile(input.packageId), input.name),
    ),

  /** Returns the facts about the signed-in account that go with feedback. */
  feedbackIdentityFields: publicProcedure
    .input(z.object({ sessionId: z.string().max(200).optional() }))
    .query(({ input }) => readFeedbackIdentityFields(input.sessionId)),

  trackFeedbackEvent: publicProcedure
    .input(eventSchema)
    .mutation(({ input }) => trackingService.track(input)),
};
