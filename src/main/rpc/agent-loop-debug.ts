import * as z from 'zod';
import { getAgentLoopDebugObserver as recorder } from '#main/lib/chat-sessions/debug-recorder/debug-recorder.ts';
import {
  rendererDebugEventSchema,
  storageIdSchema,
} from '#shared/chat-session/agent-loop-debug.ts';
import { identityProcedure, router } from './trpc.ts';

const runSchema = z.object({ storageId: storageIdSchema });
const onRun = identityProcedure.input(runSchema);

/** The recordings of turns that support asks for. They hold no content. */
export const agentLoopDebugProcedures = router({
  getStatus: identityProcedure.query(() => recorder().getStatus()),
  setEnabled: identityProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => recorder().setEnabled(input.enabled)),
  listRuns: identityProcedure.query(() => recorder().listRuns()),
  getRun: identityProcedure
    .input(runSchema.extend({ limit: z.number().optional() }))
    .query(({ input }) => recorder().getRun(input.storageId, input.limit)),
  openRunFolder: onRun.mutation(({ input }) => recorder().openRunFolder(input.storageId)),
  exportRun: onRun.mutation(({ input }) => recorder().exportRun(input.storageId)),
  clearRuns: identityProcedure.mutation(() => recorder().clearRuns()),
  observeRendererEvent: identityProcedure
    .input(rendererDebugEventSchema)
    .mutation(({ input }) => recorder().observeRendererEvent(input)),
});
