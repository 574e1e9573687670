import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SourceKind } from './source-catalogue.ts';

export class PluginRuntimeSourceChurnError extends CodedError {
  constructor() {
    super('PLUGIN_RUNTIME_SOURCE_CHURN', {
      message: 'Plugin Runtime sources did not settle within 5 seconds',
    });
  }
}

interface Settle {
  settled: Promise<void>;
  resolve: () => void;
  timer?: NodeJS.Timeout;
}

const settleDelayMs = 150;

/** Counts the changes of the sources, and joins those that follow closely on each other into one. */
export class SourceChanges {
  sourceGeneration = 0;
  observationGeneration = 0;
  readonly descriptorGenerations: Record<SourceKind, number> = { skill: 0, plugin: 0 };
  readonly #log: CategoryLogger;
  #pendingEventCount = 0;
  readonly #pendingReasons = new Set<string>();
  #settle: Settle | undefined;

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  /** Resolves when the changes that are under way have come to rest. It is undefined if there are none. */
  get settling(): Promise<void> | undefined {
    return this.#settle?.settled;
  }

  /** Without a kind, both skills and plugins count as changed. */
  markSourceChanged(
    reason: string,
    relativePath?: string,
    kind?: SourceKind,
    immediate = false,
  ): void {
    this.sourceGeneration += 1;
    this.observationGeneration += 1;
    if (kind !== 'plugin') this.descriptorGenerations.skill += 1;
    if (kind !== 'skill') this.descriptorGenerations.plugin += 1;
    this.#pendingEventCount += 1;
    this.#pendingReasons.add(reason);
    const details = { reason, relativePath, sourceGeneration: this.sourceGeneration };
    this.#log.debug('Plugin Runtime source revision advanced', details);
    if (!this.#settle) {
      this.#log.debug('Plugin Runtime source invalidation started', details);
      const { promise, resolve } = newSignal();
      this.#settle = { settled: promise, resolve };
    }
    if (immediate) {
      if (!this.#settle.timer) this.resolveSourceSettled();
      return;
    }
    clearTimeout(this.#settle.timer);
    this.#settle.timer = setTimeout(() => this.resolveSourceSettled(), settleDelayMs).unref();
  }

  resolveSourceSettled(): void {
    const settle = this.#settle;
    clearTimeout(settle?.timer);
    this.#settle = undefined;
    if (this.#pendingEventCount > 0) {
      this.#log.debug('Plugin Runtime source invalidation settled', {
        sourceGeneration: this.sourceGeneration,
        eventCount: this.#pendingEventCount,
        reasons: [...this.#pendingReasons],
      });
      this.#pendingEventCount = 0;
      this.#pendingReasons.clear();
    }
    settle?.resolve();
  }
}

function newSignal(): { promise: Promise<void>; resolve: () => void } {
  let resolve = (): void => {};
  const promise = new Promise<void>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}
