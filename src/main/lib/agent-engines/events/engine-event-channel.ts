import type { Dispose } from '#shared/async/disposable.ts';
import {
  type EngineEvent,
  type EngineEventScope,
  ROOT_ENGINE_EVENT_SCOPE,
  type ScopedEngineEvent,
} from './engine-event.ts';

export type EngineEventListener = (event: EngineEvent, scope: EngineEventScope) => void;

/** Delivers a session's events. Events without a listener are kept for the next one that subscribes. */
export class EngineEventChannel {
  readonly #listeners = new Set<EngineEventListener>();
  #buffer: ScopedEngineEvent[] = [];

  emit(event: EngineEvent, scope = ROOT_ENGINE_EVENT_SCOPE): void {
    if (this.#listeners.size === 0) this.#buffer.push({ event, scope });
    for (const listener of Array.from(this.#listeners)) deliver(listener, { event, scope });
  }

  subscribe(listener: EngineEventListener): Dispose {
    this.#listeners.add(listener);
    for (const entry of this.#buffer.splice(0)) deliver(listener, entry);
    return () => void this.#listeners.delete(listener);
  }

  clear(): void {
    this.#listeners.clear();
    this.#buffer = [];
  }
}

function deliver(listener: EngineEventListener, { event, scope }: ScopedEngineEvent): void {
  try {
    listener(event, scope);
  } catch {
    // A listener reports its own failures, and must not keep the event from the others.
  }
}
