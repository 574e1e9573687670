import { cloudScheduleProcedures } from '#main/lib/cloud-tasks/schedules/procedures.ts';
import { cronProcedures } from '#main/lib/scheduled-tasks/router.ts';
import { router } from './trpc.ts';

/** The scheduled tasks of the application, and those that run while it is closed. */
export const cronRouter = router({ ...cronProcedures, ...cloudScheduleProcedures });
