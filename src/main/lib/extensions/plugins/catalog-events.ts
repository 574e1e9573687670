import type { Dispose } from '#shared/async/disposable.ts';

export interface PluginCatalogChange {
  /** Says what has happened, such as "plugin-installed". */
  reason: string;
  /** Counts the changes since the process started. */
  generation: number;
  mutations: readonly unknown[];
}

/** Records the stages of the operation that has caused a change. */
export interface CatalogStageRecorder {
  endStage(
    stage: 'catalog_publish',
    outcome: 'success' | 'failure',
    details: { failedCount: number; subscriberCount: number; unmeasuredBackground: string },
  ): void;
}

type CatalogListener = (
  change: PluginCatalogChange,
  recorder?: CatalogStageRecorder,
) => void | Promise<void>;

/** Tells its subscribers that plugins were installed, switched, updated or removed. */
export class PluginCatalogEvents {
  #generation = 0;
  #listeners: readonly { listener: CatalogListener }[] = [];

  readonly subscribe = (listener: CatalogListener): Dispose => {
    const entry = { listener };
    this.#listeners = [...this.#listeners, entry];
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== entry);
    };
  };

  /** Resolves when every subscriber has handled the change. A subscriber's failure is only recorded. */
  readonly publish = async (
    reason: string,
    mutations: readonly unknown[] = [],
    recorder?: CatalogStageRecorder,
  ): Promise<void> => {
    this.#generation += 1;
    const change = { reason, generation: this.#generation, mutations };
    const handled = await Promise.allSettled(
      this.#listeners.map(async ({ listener }) =>
        recorder ? listener(change, recorder) : listener(change),
      ),
    );
    const failedCount = handled.filter(({ status }) => status === 'rejected').length;
    recorder?.endStage('catalog_publish', failedCount > 0 ? 'failure' : 'success', {
      failedCount,
      subscriberCount: handled.length,
      unmeasuredBackground: 'background_catalog_mirror',
    });
  };
}

const events = new PluginCatalogEvents();

export const publishPluginCatalogChanged = events.publish;
export const subscribePluginCatalogChanged = events.subscribe;
