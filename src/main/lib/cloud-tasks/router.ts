import { router } from '#main/rpc/trpc.ts';
import { directoryProcedures } from './directory/procedures.ts';
import { resourceProcedures } from './resources/procedures.ts';
import { taskProcedures } from './service/procedures.ts';

/** Tasks that run in the background, outside the application. */
export const cloudTaskProcedures = router({
  ...taskProcedures,
  ...directoryProcedures,
  ...resourceProcedures,
});
