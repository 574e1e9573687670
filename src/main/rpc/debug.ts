import * as z from 'zod';
import {
  getGpuAccelerationSettings,
  setGpuAccelerationEnabled,
} from '#main/lib/desktop/gpu/gpu-guard.ts';
import { publicProcedure, router } from './trpc.ts';

/** What helps when something does not work on a computer. */
export const debugProcedures = router({
  getGpuAccelerationSettings: publicProcedure.query(() => getGpuAccelerationSettings()),
  setGpuAccelerationEnabled: publicProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => setGpuAccelerationEnabled(input.enabled)),
});
