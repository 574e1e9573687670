import { router } from '#main/rpc/trpc.ts';
import { commandProcedures } from './procedures/commands.ts';
import { readingProcedures } from './procedures/reading.ts';
import { statusProcedures } from './procedures/status.ts';

/** The conversations of spaces, live. */
export const collaborationRouter = router({
  ...statusProcedures,
  ...readingProcedures,
  ...commandProcedures,
});
