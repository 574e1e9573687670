import type { ReplayableAgentEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import {
  type AgentResponse,
  type AgentResponseScope,
  isTerminalStatus,
} from '../response-model.ts';
import { type JournalEntry, parseJournalEvent } from './response-journal.ts';
import type { StoredResponse } from './response-rows.ts';

export interface JournalLimits {
  readonly maxReplayableEventsPerResponse: number;
  readonly maxReplayableBytesPerResponse: number;
}

/** A response in memory with its stored events, and with those who wait for the next one. */
export class LoadedResponse implements StoredResponse {
  readonly scope: AgentResponseScope;
  readonly target: StoredResponse['target'];
  readonly #entries: JournalEntry[];
  readonly #sourceEventIds = new Set<string>();
  readonly #waiters = new Set<() => void>();
  #response: AgentResponse;
  #bytes = 0;
  /** Rises with each change. */
  #version = 1;
  /** True while new events cannot be read or stored. */
  #isUnavailable = false;
  #isEvicted = false;

  constructor({ scope, target, response }: StoredResponse, entries: readonly JournalEntry[]) {
    this.scope = scope;
    this.target = target;
    this.#response = response;
    this.#entries = [...entries];
    for (const { bytes, sourceEventId } of entries) {
      this.#bytes += bytes;
      if (sourceEventId !== null) this.#sourceEventIds.add(sourceEventId);
    }
  }

  get response(): AgentResponse {
    return this.#response;
  }

  get eventCount(): number {
    return this.#entries.length;
  }

  get isTerminal(): boolean {
    return isTerminalStatus(this.#response.status);
  }

  get hasWaiters(): boolean {
    return this.#waiters.size > 0;
  }

  hasSourceEvent(sourceEventId: string): boolean {
    return this.#sourceEventIds.has(sourceEventId);
  }

  /** Returns the first event after the given number, if there is one yet. */
  readNext(afterSequence: number): {
    event: ReplayableAgentEvent | undefined;
    version: number;
    terminal: boolean;
  } {
    const { id: responseId, latestSequenceNumber } = this.#response;
    const oldest = this.#entries[0]?.sequenceNumber ?? latestSequenceNumber + 1;
    if (afterSequence < oldest - 1) {
      const message = 'response event cursor has expired';
      throw new AgentCapabilityError('EVENT_CURSOR_EXPIRED', message, {
        details: { oldestAvailableSequenceNumber: oldest, latestSequenceNumber },
      });
    }
    // The numbers have no gaps.
    const next = this.#entries[afterSequence + 1 - oldest];
    if (!next && this.#isUnavailable) {
      const message = 'agent reliable event source is unavailable';
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message, {
        details: { responseId },
      });
    }
    return {
      event: next && parseJournalEvent(responseId, next),
      version: this.#version,
      terminal: this.isTerminal,
    };
  }

  /** Resolves as soon as the response has another version than the given one. */
  async waitForChange(version: number, signal: AbortSignal): Promise<'changed' | 'aborted'> {
    if (this.#version !== version) return 'changed';
    if (!signal.aborted) await this.#nextChange(signal);
    return this.#version === version && !this.#isEvicted ? 'aborted' : 'changed';
  }

  /** Resolves once the event of the run is stored, or cannot be any more. */
  async waitForSourceEvent(
    sourceEventId: string,
    signal: AbortSignal,
  ): Promise<'journaled' | 'unavailable' | 'aborted'> {
    for (;;) {
      if (this.hasSourceEvent(sourceEventId)) return 'journaled';
      if (this.isTerminal || this.#isEvicted || this.#isUnavailable) return 'unavailable';
      if (signal.aborted) return 'aborted';
      await this.#nextChange(signal);
    }
  }

  /** Returns how many of the oldest events exceed the limits with the new ones. The newest one always stays. */
  countExpired(added: readonly JournalEntry[], limits: JournalLimits): number {
    const { maxReplayableEventsPerResponse, maxReplayableBytesPerResponse } = limits;
    let count = this.#entries.length + added.length;
    let size = added.reduce((sum, entry) => sum + entry.bytes, this.#bytes);
    let dropped = 0;
    while (
      count > 1 &&
      (count > maxReplayableEventsPerResponse || size > maxReplayableBytesPerResponse)
    ) {
      const oldest = this.#entries[dropped] ?? added[dropped - this.#entries.length]!;
      size -= oldest.bytes;
      count -= 1;
      dropped += 1;
    }
    return dropped;
  }

  /** Takes over what an event of the run has changed, once that is stored. */
  append(
    response: AgentResponse,
    sourceEventId: string,
    { added, dropped }: { readonly added: readonly JournalEntry[]; readonly dropped: number },
  ): void {
    this.#entries.push(...added);
    for (const { bytes } of this.#entries.splice(0, dropped)) this.#bytes -= bytes;
    for (const { bytes } of added) this.#bytes += bytes;
    this.#sourceEventIds.add(sourceEventId);
    this.#isUnavailable = false;
    this.replace(response);
  }

  replace(response: AgentResponse): void {
    this.#response = response;
    this.notifyChange();
  }

  /** Lets readers know that new events cannot be read or stored. The next stored event ends this. */
  markUnavailable(): void {
    this.#isUnavailable = true;
    this.notifyChange();
  }

  /** Wakes those who wait, because this copy is no longer the current one. */
  evict(): void {
    this.#isEvicted = true;
    this.notifyChange();
  }

  notifyChange(): void {
    this.#version += 1;
    for (const wake of Array.from(this.#waiters)) wake();
  }

  #nextChange(signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const finish = (): void => {
        this.#waiters.delete(finish);
        signal.removeEventListener('abort', finish);
        resolve();
      };
      this.#waiters.add(finish);
      signal.addEventListener('abort', finish, { once: true });
    });
  }
}
