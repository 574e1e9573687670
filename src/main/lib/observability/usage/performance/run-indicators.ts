const windowMs = 5 * 60_000;
const maxRuns = 1000;
/** A person notices an answer that takes longer. */
const slowInteractionMs = 200;
const slowStartMs = 5000;

export interface RunIndicator {
  scenario: 'start' | 'interaction';
  observed: number;
  affected: number;
}

export type PerformanceMessage =
  | { kind: 'ready'; durationMs?: number }
  | { kind: 'interaction'; durationMs: number };

/** Counts the runs of the last five minutes and those that were slow. The clock must never go back. */
export class RunIndicators {
  #runs: { scenario: RunIndicator['scenario']; isAffected: boolean; at: number }[] = [];

  add(message: PerformanceMessage, now: number): void {
    const { kind, durationMs = 0 } = message;
    const isStart = kind === 'ready';
    this.#runs.push({
      scenario: isStart ? 'start' : 'interaction',
      isAffected: durationMs > (isStart ? slowStartMs : slowInteractionMs),
      at: now,
    });
    if (this.#runs.length > maxRuns) this.#runs.shift();
  }

  snapshot(now: number): RunIndicator[] {
    this.#runs = this.#runs.filter(({ at }) => now - at < windowMs);
    return (['start', 'interaction'] as const).flatMap((scenario) => {
      const runs = this.#runs.filter((run) => run.scenario === scenario);
      const affected = runs.filter(({ isAffected }) => isAffected).length;
      return runs.length === 0 ? [] : [{ scenario, observed: runs.length, affected }];
    });
  }
}
