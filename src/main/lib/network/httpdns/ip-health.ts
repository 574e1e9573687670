export type AddressSource = 'httpdns' | 'disk-cache' | 'fallback-ip';

interface KnownAddress {
  sources: Set<AddressSource>;
  /** Left alone until then, because it did not answer. */
  coolingUntil: number;
}

interface IpHealthOptions {
  /** Whether the server at the address answers for the host. */
  probe: (host: string, address: string) => Promise<boolean>;
}

const coolDownMs = 60_000;
const probeIntervalMs = 30_000;

/** Knows which addresses of a host answer. One that fails is not used until a probe or time heals it. */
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

  /** Healthy addresses, the preferred first; none when all of them are left alone. */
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
