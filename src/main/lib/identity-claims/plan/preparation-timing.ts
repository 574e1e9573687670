import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { selectiveCandidateFailure } from '#main/lib/selective-migration/candidate-failure.ts';
import {
  type NewStageObservation,
  recordSelectiveMigrationStage,
} from '#main/lib/selective-migration/stage-observations.ts';

const log = createCategoryLogger('Claims');

type TimingContext = Pick<
  NewStageObservation,
  'jobId' | 'purpose' | 'groupIndex' | 'groupCount' | 'component'
>;

/** Reports that a stage has started. The returned function reports how it goes on. */
export function startPreparationTiming(
  context: TimingContext,
  stage: NewStageObservation['stage'],
): (phase: NewStageObservation['phase'], error?: unknown) => void {
  const startedAt = performance.now();
  const report = (phase: NewStageObservation['phase'], error?: unknown): void => {
    const reason = phase === 'failed' && { reason: selectiveCandidateFailure(error) };
    recordSelectiveMigrationStage({ ...context, stage, phase, ...reason });
    const durationMs = Math.max(0, Math.round(performance.now() - startedAt));
    log.info('Migration preparation timing', { ...context, stage, phase, durationMs });
  };
  report('started');
  return report;
}

/** Runs a stage and reports its start and its end. */
export async function timeStage<Result>(
  context: TimingContext,
  stage: NewStageObservation['stage'],
  work: () => Promise<Result>,
): Promise<Result> {
  const report = startPreparationTiming(context, stage);
  try {
    const result = await work();
    report('completed');
    return result;
  } catch (error) {
    report('failed', error);
    throw error;
  }
}
