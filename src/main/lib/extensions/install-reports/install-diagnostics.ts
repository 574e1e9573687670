import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { InstallDiagnostics, InstallOperation } from './install-operation.ts';
import { type InstallOutcome, pluginInstallErrorOutcome } from './install-outcome.ts';
import { noteKitFailureStage } from './kit-acquisition.ts';

type Log = (message: string, fields: Record<string, unknown>) => void;

type Context = InstallOperation & { retryOf?: string };

/** Records the stages, requests and result of one installation, so that a failed one can be explained. */
export class PluginInstallDiagnostics implements InstallDiagnostics {
  readonly #log: Log;
  readonly #context: Context;
  readonly #onFailedStage: (stage: string, error: unknown) => void;
  readonly #open = new Map<string, number>();
  readonly #startedAt = performance.now();
  #lastFailureStage: string | undefined;
  #isFinished = false;

  constructor(
    log: Log,
    context: Context,
    onFailedStage: (stage: string, error: unknown) => void = () => {},
  ) {
    this.#log = log;
    this.#context = context;
    this.#onFailedStage = onFailedStage;
  }

  start(stage: string, details: object = {}): void {
    this.#open.set(stage, performance.now());
    this.#write('stage started', { stage, ...details });
  }

  end(stage: string, outcome: InstallOutcome, details: { error?: unknown } = {}): void {
    const startedAt = this.#open.get(stage);
    if (startedAt === undefined) return;
    this.#open.delete(stage);
    const { error, ...fields } = details;
    if (outcome !== 'success') {
      this.#lastFailureStage = stage;
      this.#onFailedStage(stage, error);
    }
    this.#write('stage ended', { stage, outcome, durationMs: elapsedSince(startedAt), ...fields });
  }

  /** Runs the work as one stage. */
  async run<Result>(stage: string, work: () => Promise<Result>, details?: object): Promise<Result> {
    this.start(stage, details);
    try {
      const result = await work();
      this.end(stage, 'success');
      return result;
    } catch (error) {
      this.end(stage, pluginInstallErrorOutcome(error), { error });
      throw error;
    }
  }

  startStage(stage: string, details?: { component: string }): () => void {
    this.start(stage, details);
    return () => this.end(stage, 'success');
  }

  retry(kind: string): void {
    this.#write('request retried', { kind });
  }

  request(kind: string, source: string): void {
    this.#write('request sent', { kind, requestSource: source });
  }

  sourceResult(result: string, ok: boolean, fallback = false): void {
    this.#write('source answered', { result, ok, fallback });
  }

  lastFailureStage(): string | undefined {
    return this.#lastFailureStage;
  }

  finish(error?: unknown): void {
    if (this.#isFinished) return;
    this.#isFinished = true;
    const outcome = error === undefined ? 'success' : pluginInstallErrorOutcome(error);
    for (const stage of this.#open.keys()) this.end(stage, outcome, { error });
    this.#write('finished', {
      outcome,
      durationMs: elapsedSince(this.#startedAt),
      ...(error !== undefined && {
        failureStage: this.#lastFailureStage,
        error: errorMessage(error),
      }),
    });
  }

  #write(event: string, fields: Record<string, unknown>): void {
    this.#log(`Plugin install: ${event}`, { ...this.#context, ...fields });
  }
}

export function openInstallDiagnostics(context: Context): PluginInstallDiagnostics {
  const log = createCategoryLogger('PluginInstall');
  return new PluginInstallDiagnostics(
    (message, fields) => log.info(message, fields),
    context,
    noteKitFailureStage,
  );
}

function elapsedSince(time: number): number {
  return Math.round(performance.now() - time);
}
