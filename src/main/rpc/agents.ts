import * as z from 'zod';
import {
  getUserAgentsDir,
  listAgentDefinitions,
} from '#main/lib/extensions/commands/agent-definitions.ts';
import { identityProcedure, router } from './trpc.ts';

export const agentDefinitionProcedures = router({
  /** The user's agents are the same in every folder, so `cwd` changes nothing. */
  list: identityProcedure
    .input(z.object({ cwd: z.string().optional() }).optional())
    .query(() => listAgentDefinitions(getUserAgentsDir())),
});
