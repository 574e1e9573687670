import type { OutboundEvent } from './api.ts';
import type { SessionEventStore } from './event-store.ts';

export interface OutboundSubscription {
  runtimeId: string;
  /** Names the connection that the events are for. */
  subscriberEpoch: string;
}

interface Reader {
  readonly runtimeId: string;
  /** Events that were read from the store and not yet handed out. */
  events: OutboundEvent[];
  /** Where the store is read next. */
  after: number;
}

type ListUnacked = (
  ...request: Parameters<SessionEventStore['listUnacked']>
) =>
  | ReturnType<SessionEventStore['listUnacked']>
  | Promise<ReturnType<SessionEventStore['listUnacked']>>;

/**
 * Hands the events of all sessions to the one connection that sends them. Events are always read from the store, so a
 * slow or missing connection takes no memory, and each event is handed out once and in order.
 */
export class OutboundEventHub {
  readonly #listUnacked: ListUnacked;
  #active: Reader | undefined;
  #publications = 0;
  #wake = (): void => {};

  constructor({ listUnacked }: { listUnacked: ListUnacked }) {
    this.#listUnacked = listUnacked;
  }

  /** Announces that an event was stored. */
  publish(): void {
    this.#publications += 1;
    this.#wake();
  }

  /** Returns the events that the gateway does not have, and then new ones. Ends the previous subscription. */
  subscribe({ runtimeId }: OutboundSubscription): AsyncIterableIterator<OutboundEvent, undefined> {
    this.close();
    const reader: Reader = { runtimeId, events: [], after: 0 };
    this.#active = reader;
    const end = { done: true, value: undefined } as const;
    const subscription: AsyncIterableIterator<OutboundEvent, undefined> = {
      next: async () => {
        const value = await this.#read(reader);
        return value ? { done: false, value } : end;
      },
      return: async () => {
        if (this.#active === reader) this.close();
        return end;
      },
      [Symbol.asyncIterator]: () => subscription,
    };
    return subscription;
  }

  /** Ends the active subscription. */
  close(): void {
    this.#active = undefined;
    this.#wake();
  }

  async #read(reader: Reader): Promise<OutboundEvent | undefined> {
    while (this.#active === reader) {
      const event = reader.events.shift();
      if (event) return event;
      const publications = this.#publications;
      const { events, next } = await this.#listUnacked(reader.runtimeId, reader.after);
      reader.events = events;
      reader.after = next;
      const isUpToDate = events.length === 0 && publications === this.#publications;
      if (isUpToDate && this.#active === reader) {
        await new Promise<void>((resolve) => (this.#wake = resolve));
      }
    }
    return undefined;
  }
}
