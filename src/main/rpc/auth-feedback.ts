import * as z from 'zod';
import { getLatestSessionIdByChatId } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { isDatabaseOpen } from '#main/lib/data/db/database.ts';
import { feedbackDeliveryStates } from '#shared/diagnostics/feedback-timeline.ts';
import { identityProcedure, publicProcedure } from './trpc.ts';

const accountKey = z.string().max(100).optional();
const requestId = z.string().max(80);
const diagnosticId = z.string().max(80);
const sequence = z.int().min(0);

const loadNotices = async () => {
  const module = await import('#main/lib/diagnostics/timeline/current-notices.ts');
  return module.getFeedbackNotices();
};

/** The procedures of the `auth` router for feedback. They also serve the sign-in page, where no identity is active. */
export const feedbackProcedures = {
  /** Pages ask for it every few seconds, and start anew when it changes. */
  feedbackDeliveryContext: publicProcedure
    .input(z.object({ accountKey }))
    .query(async ({ input }) => (await loadNotices()).getFeedbackRendererContext(input.accountKey)),

  /** Returns the ids by which support finds the chat that a window shows. They are drawn into screenshots. */
  feedbackPageContext: identityProcedure
    .input(z.object({ chatId: z.string().max(200) }))
    .query(({ input }) => getLatestSessionIdByChatId(input.chatId)),

  /** Returns the notices that no other window has shown. */
  feedbackNotificationsClaim: publicProcedure
    .input(
      z.object({
        accountKey: z.string().max(100),
        contextKey: z.string().max(100),
        items: z.array(z.object({ requestId, state: z.enum(feedbackDeliveryStates) })).max(500),
      }),
    )
    .mutation(async ({ input }) =>
      (await loadNotices()).claimFeedbackNotifications(input, {
        withoutDatabase: !isDatabaseOpen(),
      }),
    ),

  feedbackDiagnosticFailures: publicProcedure
    .input(z.object({ accountKey }))
    .query(async ({ input }) =>
      (await loadNotices()).listFeedbackDiagnosticFailures(input.accountKey),
    ),

  /** Returns the notice, or null if another window has shown it. */
  feedbackDiagnosticFailureClaim: publicProcedure
    .input(z.object({ accountKey, diagnosticId, sequence }))
    .mutation(
      async ({ input }) =>
        (await (await loadNotices()).claimFeedbackDiagnosticFailure(input)) ?? null,
    ),

  feedbackDiagnosticFailureDismiss: publicProcedure
    .input(
      z.object({
        accountKey,
        diagnosticId: diagnosticId.optional(),
        sequence: sequence.optional(),
        requestId: requestId.optional(),
      }),
    )
    .mutation(async ({ input }) => (await loadNotices()).dismissFeedbackDiagnosticFailure(input)),

  /** Lists what a diagnostic package would contain, before anything is packed. */
  feedbackReportedFiles: publicProcedure
    .input(z.object({ sessionId: z.string().max(200).optional(), cwd: z.string().optional() }))
    .query(async ({ input }) => (await loadNotices()).listFeedbackReportedFiles(input)),

  /** Returns the id of the timeline for a feedback dialog that opens, or null if there is none. */
  feedbackDiagnosticBegin: publicProcedure
    .input(
      z.object({
        diagnosticId: diagnosticId.optional(),
        entrySource: z.string().max(64).optional(),
      }),
    )
    .mutation(async ({ input }) => {
      const { getFeedbackTimelines } = await import('#main/lib/diagnostics/timeline/timelines.ts');
      const { diagnosticId: id, entrySource } = input;
      return (await getFeedbackTimelines().beginFeedbackDiagnostic(id, entrySource)) ?? null;
    }),
};
