interface RouteRecord {
  successes: number;
  failures: number;
}

const maxHosts = 50;

/** Counts, for the hosts used most recently, how requests through the proxy ended. */
export class ProxyRouteRecords {
  readonly #byHost = new Map<string, RouteRecord>();

  record(host: string, outcome: keyof RouteRecord): void {
    const record = this.#byHost.get(host) ?? { successes: 0, failures: 0 };
    // Inserting the host again moves it to the end, so the first one is the least recently used.
    this.#byHost.delete(host);
    this.#byHost.set(host, { ...record, [outcome]: record[outcome] + 1 });
    const [oldest = ''] = this.#byHost.keys();
    if (this.#byHost.size > maxHosts) this.#byHost.delete(oldest);
  }

  snapshot(): Record<string, RouteRecord> {
    return Object.fromEntries(this.#byHost);
  }
}
