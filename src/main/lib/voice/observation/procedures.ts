import * as z from 'zod';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { getVoiceObservations } from './observations.ts';

/** With these, a page reports how its dictations went. They never fail, so that they never disturb one. */
export const observationProcedures = router({
  /** Returns the lease for further reports, or null if the attempt is not recorded. */
  start: identityProcedure
    .input(z.object({ attemptId: z.string(), entry: z.string() }))
    .mutation(({ ctx: { caller, scope }, input: { attemptId, entry } }) => {
      if (!caller) return null;
      const observations = getVoiceObservations();
      const isValid = (): boolean => caller.isCurrent && isIdentityHostScopeCurrent(scope);
      if (!observations.start(attemptId, caller.documentId, isValid, { entry })) return null;
      return observations.open(attemptId, caller.documentId) ?? null;
    }),
  report: identityProcedure
    .input(z.object({ lease: z.string(), batch: z.unknown() }))
    .mutation(({ ctx: { caller }, input: { lease, batch } }) =>
      caller ? getVoiceObservations().accept(lease, caller.documentId, batch) : false,
    ),
});
