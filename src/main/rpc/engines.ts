import { getEngineChoices } from '#main/lib/agent-engines/engines.ts';
import { engineChoiceSchema } from '#shared/models/engine-overview.ts';
import { identityProcedure, router } from './trpc.ts';

/** Procedures for the engines that models run on. */
export const engineProcedures = router({
  getOverview: identityProcedure.query(() => getEngineChoices().getOverview()),
  choose: identityProcedure
    .input(engineChoiceSchema)
    .mutation(({ input }) => getEngineChoices().choose(input)),
});
