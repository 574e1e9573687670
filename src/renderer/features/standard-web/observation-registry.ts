import type { Dispose } from '#shared/async/disposable.ts';

/** A part of the agent's events, for one subscription of one document. */
export interface ObservationEvent {
  readonly documentId: string;
  readonly subscriptionId: string;
}

interface Observer<Event> {
  readonly receive: (event: Event) => void;
  /** No events will come. */
  readonly unavailable: () => void;
}

interface RouteTable<Event> {
  readonly routes: Map<string, Map<string, Observer<Event>>>;
  isRetired: boolean;
  stopListening: Dispose | undefined;
}

/** Leads the main process's agent events to the documents that have asked for them. It listens only while one has. */
export class StandardWebObservationRegistry<Event extends ObservationEvent> {
  readonly #listen: (receive: (event: Event) => void, fail: () => void) => Dispose;
  #table: RouteTable<Event> | undefined;

  constructor(listen: (receive: (event: Event) => void, fail: () => void) => Dispose) {
    this.#listen = listen;
  }

  /** Returns a function that ends the observation. */
  register(documentId: string, subscriptionId: string, observer: Observer<Event>): Dispose {
    const table = this.#table ?? { routes: new Map(), isRetired: false, stopListening: undefined };
    const routes = table.routes.get(documentId) ?? new Map<string, Observer<Event>>();
    if (routes.has(subscriptionId)) {
      throw new Error('Standard Web Agent observation already registered');
    }
    routes.set(subscriptionId, observer);
    table.routes.set(documentId, routes);
    if (this.#table !== table) this.#start(table);
    return () => {
      if (routes.get(subscriptionId) !== observer) return;
      routes.delete(subscriptionId);
      if (routes.size === 0) table.routes.delete(documentId);
      if (table.routes.size === 0) this.#retire(table);
    };
  }

  #start(table: RouteTable<Event>): void {
    this.#table = table;
    const receive = (event: Event): void => {
      if (table.isRetired) return;
      table.routes.get(event.documentId)?.get(event.subscriptionId)?.receive(event);
    };
    try {
      table.stopListening = this.#listen(receive, () => this.#fail(table));
      if (table.isRetired) table.stopListening();
    } catch (error) {
      this.#fail(table);
      throw error;
    }
  }

  #fail(table: RouteTable<Event>): void {
    if (table.isRetired) return;
    const observers = [...table.routes.values()].flatMap((routes) => [...routes.values()]);
    for (const routes of table.routes.values()) routes.clear();
    table.routes.clear();
    this.#retire(table);
    for (const { unavailable } of observers) unavailable();
  }

  #retire(table: RouteTable<Event>): void {
    if (table.isRetired) return;
    table.isRetired = true;
    if (this.#table === table) this.#table = undefined;
    table.stopListening?.();
  }
}
