import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import {
  feedbackIdSchema,
  feedbackPackageRequestSchema,
  feedbackSubmissionSchema,
} from '#shared/diagnostics/feedback.ts';
import { publicProcedure } from './trpc.ts';

const packageSchema = z.object({ packageId: feedbackIdSchema });
const feedbackSchema = z.object({ requestId: feedbackIdSchema });

const loadPackages = () => import('#main/lib/diagnostics/feedback/packages.ts');
const loadDeliveries = async () => {
  const module = await import('#main/lib/diagnostics/feedback/deliveries.ts');
  return module.getFeedbackDeliveryService();
};

/** The procedures of the `auth` router that prepare, send and list feedback, also before the sign-in. */
export const feedbackDeliveryProcedures = {
  /** Collects a diagnostic package, which the user can read before it is sent. */
  feedbackPackageCreate: publicProcedure
    .input(feedbackPackageRequestSchema)
    .mutation(async ({ input }) => (await loadPackages()).getFeedbackPackages().create(input)),

  feedbackPackageOpen: publicProcedure
    .input(packageSchema)
    .mutation(async ({ input }) => (await loadPackages()).openFeedbackPackage(input.packageId)),

  feedbackPackageDiscard: publicProcedure
    .input(packageSchema)
    .mutation(async ({ input }) =>
      (await loadPackages()).getFeedbackPackages().discard(input.packageId),
    ),

  /** Returns whether nobody else would receive feedback. */
  feedbackStaysHere: publicProcedure.query(async () => {
    const { feedbackStaysHere } = await import('#main/lib/diagnostics/feedback/recipient.ts');
    return feedbackStaysHere();
  }),

  /** Saves the feedback and waits a moment for its delivery. A failure to save it is part of the result. */
  feedbackSubmit: publicProcedure
    .input(feedbackSubmissionSchema)
    .mutation(async ({ input }) => (await loadPackages()).getFeedbackPackages().submit(input)),

  /** Returns the submitted feedback of the current account, the newest first. */
  feedbackDeliveries: publicProcedure.query(async () => (await loadDeliveries()).list()),

  feedbackRetry: publicProcedure
    .input(feedbackSchema)
    .mutation(async ({ input }) => (await loadDeliveries()).retry(input.requestId)),

  /** Returns the online support that the profile offers beside feedback, or null. */
  feedbackConsultation: publicProcedure
    .input(z.object({ language: z.string().max(35) }))
    .query(async ({ input }) => {
      const { getConsultationCard } =
        await import('#main/lib/diagnostics/feedback/consultation.ts');
      return getConsultationCard(input.language) ?? null;
    }),

  feedbackConsultationOpen: publicProcedure.mutation(async () => {
    const { openFeedbackConsultation } =
      await import('#main/lib/diagnostics/feedback/consultation.ts');
    return openFeedbackConsultation();
  }),

  /** Deletes the feedback from this computer. What the service has received stays there. */
  feedbackRemove: publicProcedure
    .input(feedbackSchema)
    .mutation(async ({ input }) => (await loadDeliveries()).remove(input.requestId)),

  /** Saves the diagnostic package of a feedback that has not arrived. Returns null if the user cancels. */
  feedbackArchiveSave: publicProcedure.input(feedbackSchema).mutation(async ({ input, ctx }) => {
    const { getFeedbackDiagnosticAccountScope } =
      await import('#main/lib/diagnostics/timeline/account-scope.ts');
    const accountScope = getFeedbackDiagnosticAccountScope();
    const destination = await getShell().dialogs.save(ctx.caller?.window ?? null, {
      name: 'diagnostics.zip',
      title: t('desktop.saveAs'),
      filters: [{ name: 'ZIP', extensions: ['zip'] }],
    });
    if (destination === null) return null;
    const deliveries = await loadDeliveries();
    return deliveries.snapshotDiagnosticArchive(input.requestId, accountScope, destination);
  }),
};
