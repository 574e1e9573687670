import * as z from 'zod';

const adapterId = z.int().min(1).max(0xffff);
const planMode = z.enum(['gpu', 'software']);
const planReason = z.enum([
  'default',
  'devices-unknown',
  'local-disabled',
  'safe-argument',
  'blacklist',
  'gpu-failure',
  'trial-success',
  'trial',
]);

/** The GPU recovery state, which each launch passes on to the next. */
const gpuStateSchema = z.object({
  schemaVersion: z.literal(1),
  /** The release whose launches the counters describe. */
  releaseKey: z.string(),
  /** The number of consecutive GPU starts that never passed. */
  consecutiveFailures: z.int().min(0).max(2),
  /** The state of this release's single trial of software rendering. */
  trial: z.enum(['not-tried', 'pending', 'running', 'succeeded', 'failed', 'inconclusive']),
  lastSettledAttemptId: z.string().optional(),
  lastRecoveryResetToken: z.string().optional(),
  autoDisabled: z
    .object({
      reason: z.enum(['gpu-process-failure', 'startup-trial-success']),
      releaseKey: z.string(),
      at: z.number(),
    })
    .optional(),
  attempt: z
    .object({
      id: z.string(),
      releaseKey: z.string(),
      mode: planMode,
      reason: planReason,
      phase: z.enum(['starting', 'passed', 'cancelled']),
      startedAt: z.number(),
      issue: z.string().optional(),
    })
    .optional(),
  devices: z
    .object({
      capturedAt: z.number(),
      source: z.enum(['browser', 'windows-inventory']),
      adapters: z
        .array(
          z.object({
            vendorId: adapterId,
            deviceId: adapterId,
            active: z.boolean().optional(),
            driverVersion: z.string().optional(),
          }),
        )
        .max(32),
    })
    .optional(),
  recoveryRequest: z
    .object({ id: z.string(), reason: z.string(), submitted: z.boolean() })
    .optional(),
});

export type GpuRecoveryState = z.infer<typeof gpuStateSchema>;
export type GpuPlanReason = z.infer<typeof planReason>;

export function emptyGpuState(): GpuRecoveryState {
  return { schemaVersion: 1, releaseKey: '', consecutiveFailures: 0, trial: 'not-tried' };
}

/** Returns a copy of a valid state, including fields that this version does not know, or null. */
export function parseGpuState(value: unknown): GpuRecoveryState | null {
  return gpuStateSchema.safeParse(value).success
    ? (structuredClone(value) as GpuRecoveryState)
    : null;
}
