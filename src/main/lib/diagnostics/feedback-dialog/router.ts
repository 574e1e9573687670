import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { feedbackApiRequestSchema } from '#shared/diagnostics/questionnaire.ts';
import { requestFeedbackApi } from './feedback-api.ts';

export const feedbackApiProcedures = router({
  /** Sends a request to the feedback service and returns its answer, which the page checks. */
  request: identityProcedure
    .input(feedbackApiRequestSchema)
    .mutation(({ input, signal }) => requestFeedbackApi(input, signal)),
});
