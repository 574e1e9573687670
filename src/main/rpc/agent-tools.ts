import * as z from 'zod';
import { getAgentServices } from '#main/lib/host-tools/agent-services/agent-services.ts';
import { openStoredOutput } from '#main/lib/host-tools/shell-output/stored-output.ts';
import { searchServerChangeSchema } from '#shared/agent-services.ts';
import { identityProcedure, router } from './trpc.ts';

/** Procedures for the settings and the results of the agent's tools. */
export const agentToolProcedures = router({
  getServices: identityProcedure.query(() => getAgentServices().getStatus()),
  setSearchServer: identityProcedure
    .input(searchServerChangeSchema)
    .mutation(({ input }) => getAgentServices().setSearchServer(input.server)),
  openCommandOutput: identityProcedure
    .input(z.object({ path: z.string() }))
    .mutation(({ input }) => openStoredOutput(input.path)),
});
