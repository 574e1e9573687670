import type { CategoryLogger } from '#shared/logger.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import { isCancelled, isIdentityStale } from '../rpc/error-classifiers.ts';

export type Outcome = 'success' | 'failure' | 'cancelled' | 'stale';

/** Returns how an operation ended that threw `error`. */
export function outcomeOf(error: unknown): Exclude<Outcome, 'success'> {
  if (isIdentityStale(error)) return 'stale';
  return isCancelled(error) ? 'cancelled' : 'failure';
}

interface TraceFields {
  pluginId: string;
  source: 'enterprise' | 'market';
  /** The part of the screen from which the installation was started. */
  entry: string;
  action: 'install' | 'update';
}

interface Deps {
  log: CategoryLogger;
  now: () => number;
}

interface Phase {
  startedAt: number;
  duration?: number;
  outcome?: Outcome;
}

/** Measures how long an installation takes, from the click until the lists are current. */
export class InstallTrace {
  readonly #fields: TraceFields;
  readonly #deps: Deps;
  readonly #startedAt: number;
  readonly #phases = new Map<string, Phase>();
  readonly #steps: Record<string, unknown>[] = [];

  constructor(fields: TraceFields, deps: Partial<Deps> = {}) {
    this.#fields = fields;
    this.#deps = { log: createPageLogger('Market'), now: () => performance.now(), ...deps };
    this.#startedAt = this.#deps.now();
  }

  startPhase(name: string): void {
    this.#phases.set(name, { startedAt: this.#deps.now() });
  }

  endPhase(name: string, outcome: Outcome): void {
    const phase = this.#phases.get(name);
    if (!phase) return;
    this.#phases.set(name, { ...phase, outcome, duration: this.#since(phase.startedAt) });
  }

  addEvent(name: string, outcome: Outcome): void {
    this.#steps.push({ name, outcome, at: this.#since(this.#startedAt) });
  }

  /** Starts a step inside a phase. Call the returned function when it ends. */
  openSpan(name: string, fields: Record<string, string>): (outcome: Outcome) => void {
    const startedAt = this.#deps.now();
    return (outcome) =>
      this.#steps.push({ name, ...fields, outcome, duration: this.#since(startedAt) });
  }

  /** Writes the trace to the log. */
  finish(outcome: Outcome): void {
    this.#deps.log.info('Installation finished', {
      ...this.#fields,
      process: 'renderer',
      outcome,
      duration: this.#since(this.#startedAt),
      phases: Object.fromEntries(
        Array.from(this.#phases, ([name, { startedAt: _start, ...phase }]) => [name, phase]),
      ),
      steps: this.#steps,
    });
  }

  #since(start: number): number {
    return Math.round(this.#deps.now() - start);
  }
}
