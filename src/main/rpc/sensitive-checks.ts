import * as z from 'zod';
import { getSensitiveData } from '#main/lib/security/sensitive-data.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import {
  resultDecisionSchema,
  type SensitivePendingEvent,
  submissionDecisionSchema,
} from '#shared/security/sensitive-checks.ts';
import { identityProcedure } from './trpc.ts';

const tokenSchema = z.object({ token: z.string() });

/** The procedures for held messages. They belong to the router "agent". */
export const sensitiveMessageProcedures = {
  sensitivePending: identityProcedure.subscription(async function* ({
    signal,
  }): AsyncGenerator<SensitivePendingEvent> {
    const { submissions } = getSensitiveData();
    const events = eventStream(submissions.onEvent, signal);
    for (const snapshot of submissions.listPending())
      yield { type: 'registered', subChatId: snapshot.subChatId, snapshot };
    yield* events;
  }),
  resolveSensitiveDecision: identityProcedure
    .input(
      z.object({
        subChatId: z.string(),
        submissionId: z.string(),
        decision: submissionDecisionSchema,
      }),
    )
    .mutation(({ input }) =>
      getSensitiveData().submissions.resolve(input.subChatId, input.submissionId, input.decision),
    ),
};

/** The procedures for refusals and held tool results. They belong to the router "settings". */
export const sensitiveResultProcedures = {
  denySensitiveSubmission: identityProcedure
    .input(tokenSchema)
    .mutation(({ ctx, input }) =>
      getSensitiveData().submissions.denySensitiveSubmission(input.token, ctx.caller?.documentId),
    ),
  onSensitiveResultRequests: identityProcedure.subscription(async function* ({ signal }) {
    const { tools } = getSensitiveData();
    const changes = eventStream(tools.onRequestsChanged, signal);
    yield tools.listRequests();
    for await (const _ of changes) yield tools.listRequests();
  }),
  resolveSensitiveResult: identityProcedure
    .input(tokenSchema.extend({ decision: resultDecisionSchema }))
    .mutation(({ input }) => getSensitiveData().tools.resolve(input.token, input.decision)),
};
