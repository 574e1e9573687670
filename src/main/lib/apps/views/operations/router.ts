import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { appAlertAnswerSchema } from '#shared/apps/alerts.ts';
import { getHostOperations } from './host-operations.ts';

const id = z.string().min(1).max(128);

/** The toasts and alerts of applications' views, which the window shows that has the view. */
export const appToastProcedures = router({
  /** Yields the alerts of a view, and what to do with its toasts, for as long as the window shows the view. */
  watch: identityProcedure
    .input(z.object({ routeId: id }))
    .subscription(({ ctx, input, signal }) =>
      getHostOperations().feedbackWindows.watch(
        ctx.caller?.page.id ?? 0,
        input.routeId,
        signal ?? new AbortController().signal,
      ),
    ),

  answer: identityProcedure
    .input(z.object({ requestId: id, ok: z.boolean() }))
    .mutation(({ ctx, input }) =>
      getHostOperations().toasts.answer(ctx.caller?.page.id ?? 0, input.requestId, input.ok),
    ),

  answerAlert: identityProcedure
    .input(z.object({ requestId: id, answer: appAlertAnswerSchema }))
    .mutation(({ ctx, input }) =>
      getHostOperations().alerts.answer(ctx.caller?.page.id ?? 0, input.requestId, input.answer),
    ),

  /** The user has closed a toast. */
  closed: identityProcedure
    .input(z.object({ toastId: id }))
    .mutation(({ ctx, input }) =>
      getHostOperations().toasts.closedByUser(ctx.caller?.page.id ?? 0, input.toastId),
    ),
});
