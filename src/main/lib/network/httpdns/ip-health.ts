export type AddressSource = 'httpdns' | 'disk-cache' | 'fallback-ip';

interface KnownAddress {
  sources: Set<AddressSource>;
  /** The address failed and is skipped until this time. */
  coolingUntil: number;
}

interface IpHealthOptions {
  /** Returns whether the server at `address` responds for `host`. */
  probe: (host: string, address: string) => Promise<boolean>;
}

const coolDownMs = 60_000;
const probeIntervalMs = 30_000;

/**
 * Tracks the health of a host's addresses. A failed one is skipped until a probe succeeds or its cool-down ends.
 */
export class IpHealthManager {
  readonly #options: IpHealthOptions;
  readonly #hosts = new Map<string, Map<string, KnownAddress>>();
  #probing: NodeJS.Timeout | undefined;

  constructor(options: IpHealthOptions) {
    this.#options = options;
  }

  registerIPs(host: string, addresses: readonly string[], source: AddressSource): void {
    const known = this.#hosts.get(host) ?? new Map<string, KnownAddress>();
    this.#hosts.set(host, known);
    for (const [address, { sources }] of known) {
      if (!addresses.includes(address) && sources.delete(source) && sources.size === 0) {
        known.delete(address);
      }
    }
    for (const address of addresses) {
      const entry = known.get(address) ?? { sources: new Set(), coolingUntil: 0 };
      known.set(address, entry);
      entry.sources.add(source);
    }
  }

  /** Returns healthy addresses in order of preference, or none when all are cooling down. */
  selectIPs(host: string, source: AddressSource, max: number): string[] {
    return Array.from(this.#hosts.get(host) ?? [])
      .filter(([, entry]) => entry.sources.has(source) && entry.coolingUntil <= Date.now())
      .slice(0, max)
      .map(([address]) => address);
  }

  markFailed(host: string, address: string): void {
    const entry = this.#hosts.get(host)?.get(address);
    if (entry) entry.coolingUntil = Date.now() + coolDownMs;
  }

  startProbes(): void {
    this.#probing ??= setInterval(() => void this.#probeFailed(), probeIntervalMs).unref();
  }

  stopProbes(): void {
    clearInterval(this.#probing);
    this.#probing = undefined;
  }

  reset(): void {
    this.stopProbes();
    this.#hosts.clear();
  }

  async #probeFailed(): Promise<void> {
    const failed = Array.from(this.#hosts).flatMap(([host, addresses]) =>
      Array.from(addresses, ([address, entry]) => ({ host, address, entry })),
    );
    await Promise.all(
      failed
        .filter(({ entry }) => entry.coolingUntil > Date.now())
        .map(async ({ host, address, entry }) => {
          if (await this.#options.probe(host, address)) entry.coolingUntil = 0;
        }),
    );
  }
}
