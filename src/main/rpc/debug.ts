import * as z from 'zod';
import {
  getGpuAccelerationSettings,
  setGpuAccelerationEnabled,
} from '#main/lib/desktop/gpu/gpu-guard.ts';
import { publicProcedure, router } from './trpc.ts';

/** Settings for troubleshooting. */
export const debugProcedures = router({
  getGpuAccelerationSettings: publicProcedure.query(() => getGpuAccelerationSettings()),
  setGpuAccelerationEnabled: publicProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => setGpuAccelerationEnabled(input.enabled)),
});
