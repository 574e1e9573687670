import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { TurnExecutionOptions } from './execution-options.ts';

interface VolatileTurn {
  id: string;
  params: TurnInputParams;
  options: TurnExecutionOptions;
}

/** Queues application-owned turns in memory. They hold callbacks, so they cannot survive a restart. */
export class VolatileAgentTurns {
  #items: VolatileTurn[] = [];
  readonly #paused = new Set<string>();

  enqueue(params: TurnInputParams, options: TurnExecutionOptions): VolatileTurn {
    const item = { id: randomUUID(), params, options };
    // A pause holds only the turns that were waiting when it began.
    if (!this.hasPending(params.subChatId)) this.#paused.delete(params.subChatId);
    this.#items.push(item);
    return item;
  }

  hasPending(subChatId: string): boolean {
    return this.#items.some(({ params }) => params.subChatId === subChatId);
  }

  /** Takes the given turn, which ends a pause. Without an id, takes the first turn unless the queue is paused. */
  take(subChatId: string, itemId?: string): VolatileTurn | undefined {
    if (itemId === undefined && this.#paused.has(subChatId)) return undefined;
    const item = this.#items.find(
      ({ id, params }) => params.subChatId === subChatId && id === (itemId ?? id),
    );
    if (!item) return undefined;
    this.#items = this.#items.filter((other) => other !== item);
    this.#paused.delete(subChatId);
    return item;
  }

  pause(subChatId: string): void {
    if (this.hasPending(subChatId)) this.#paused.add(subChatId);
  }

  clear(subChatId: string): void {
    this.#items = this.#items.filter(({ params }) => params.subChatId !== subChatId);
    this.#paused.delete(subChatId);
  }
}
