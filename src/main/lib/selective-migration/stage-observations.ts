import * as z from 'zod';
import { selectiveJobIdSchema } from '#shared/selective-job-id.ts';
import { CLAIM_COMPONENTS } from '#main/lib/identity-claims/claim-records.ts';

const settingsChildren = [
  'profile-shared',
  'import-records',
  'profile',
  'personal-skills',
  'plugins',
  'plugins-custom',
  'templates',
  'rovodize',
  'voice',
] as const;

export const selectiveMigrationStageSchema = z.enum([
  'source-inventory',
  'backup',
  'backup-preflight',
  'backup-check',
  'source-manifest',
  'candidate-storage-start',
  'source-reuse',
  'component-assembly',
  'assembly-identity',
  'assembly-settings',
  'assembly-awareness',
  'assembly-adapters',
  'assembly-voice',
  'source-memory',
  'source-references',
  'source-skills',
  'source-files',
  'source-rows',
  'source-settings',
  'source-voice',
  'source-credentials',
  'source-digest',
  'source-body-digest',
  'source-graph',
  'source-db-size',
  'source-reference-capacity',
  'source-plan',
  'source-capacity',
  'source-seal',
  'source-preservation',
  'source-database-verify',
  'source-partition',
  'renderer-partition',
  'component-inventory',
  'component-prepare',
  'component-verify',
  'component-commit',
  'migration-prepare',
  'migration-activate',
  'cancel-cleanup',
  ...settingsChildren.map((child) => `settings-${child}-inventory` as const),
  ...settingsChildren.map((child) => `settings-${child}-prepare` as const),
]);

export const selectiveMigrationPurposeSchema = z.enum([
  'plan',
  'candidate-preflight',
  'source-snapshot',
  'pre-publish',
]);

const counter = z.int().min(0);

export const selectiveMigrationStageObservationSchema = z.strictObject({
  jobId: selectiveJobIdSchema.optional(),
  groupIndex: counter.optional(),
  groupCount: counter.optional(),
  component: z.enum(CLAIM_COMPONENTS).optional(),
  purpose: selectiveMigrationPurposeSchema.optional(),
  stage: selectiveMigrationStageSchema,
  phase: z.enum(['started', 'completed', 'failed', 'cancelled', 'progress']),
  seq: counter,
  elapsedMs: counter,
  reason: z
    .string()
    .regex(/^[A-Z_]{1,80}$/)
    .optional(),
  counts: z
    .strictObject({
      processed: counter,
      files: counter.optional(),
      references: counter.optional(),
      groups: counter.optional(),
    })
    .optional(),
});

type StageObservation = z.infer<typeof selectiveMigrationStageObservationSchema>;
export type NewStageObservation = Omit<StageObservation, 'seq' | 'elapsedMs'>;

/** Keeps the latest stage of the migration, so that a failure can name it. */
export class StageRecorder {
  #latest: { observation: NewStageObservation; seq: number; at: number } | undefined;

  /** Records an observation. An invalid one is dropped, because reporting must not stop the migration. */
  record(observation: NewStageObservation): void {
    const seq = Math.min((this.#latest?.seq ?? 0) + 1, Number.MAX_SAFE_INTEGER);
    const parsed = selectiveMigrationStageObservationSchema.safeParse({
      ...observation,
      seq,
      elapsedMs: 0,
    });
    if (!parsed.success) return;
    const { seq: _seq, elapsedMs: _elapsedMs, ...accepted } = parsed.data;
    this.#latest = { observation: accepted, seq, at: performance.now() };
  }

  /** Returns the latest observation with the time that has passed since it was recorded. */
  readLatest(): StageObservation | undefined {
    if (!this.#latest) return undefined;
    const { observation, seq, at } = this.#latest;
    return { ...observation, seq, elapsedMs: Math.round(performance.now() - at) };
  }
}

export const stageRecorder = new StageRecorder();

export function recordSelectiveMigrationStage(observation: NewStageObservation): void {
  stageRecorder.record(observation);
}
