import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getNoProxyValueFromEnvironment } from '../bypass-list.ts';
import { type ProxySource, summarizeProxy } from '../transport/proxy-address.ts';

/** The proxy that the application really uses. */
export interface ProxySnapshot {
  source: ProxySource;
  /** May contain a password. */
  proxyUrl?: string;
  noProxy?: string;
}

interface PublishedProxySnapshot extends ProxySnapshot {
  reason: string;
  changedAt: number;
}

type Listener = (snapshot: PublishedProxySnapshot) => unknown;

/** Holds the effective proxy and announces its changes. */
export class EffectiveProxy {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #log: CategoryLogger;
  readonly #listeners = new Set<Listener>();
  #current: ProxySnapshot = { source: 'direct' };

  constructor(deps: { environment: NodeJS.ProcessEnv; log: CategoryLogger }) {
    this.#environment = deps.environment;
    this.#log = deps.log;
  }

  get current(): ProxySnapshot {
    return { ...this.#current };
  }

  onChange(listener: Listener): Dispose {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Stores the snapshot and notifies each listener later. Returns undefined if nothing changed. */
  updateEffectiveProxySnapshot(
    input: ProxySnapshot,
    reason: string,
  ): PublishedProxySnapshot | undefined {
    const { proxyUrl } = input;
    const source = proxyUrl ? input.source : 'direct';
    const noProxy = input.noProxy ?? getNoProxyValueFromEnvironment(this.#environment);
    const old = this.#current;
    if (source === old.source && proxyUrl === old.proxyUrl && noProxy === old.noProxy) {
      return undefined;
    }
    this.#current = { source, proxyUrl, noProxy };
    this.#log.info('Effective proxy snapshot updated', {
      reason,
      source,
      ...summarizeProxy(proxyUrl),
      hasNoProxy: noProxy !== undefined,
    });
    const published = { ...this.#current, reason, changedAt: Date.now() };
    for (const listener of this.#listeners) {
      setImmediate(() => void this.#notify(listener, published));
    }
    return published;
  }

  async #notify(listener: Listener, snapshot: PublishedProxySnapshot): Promise<void> {
    try {
      await listener(snapshot);
    } catch (error) {
      this.#log.warn('Effective proxy listener failed', error);
    }
  }
}

let effectiveProxy: EffectiveProxy | undefined;

export function getEffectiveProxy(): EffectiveProxy {
  effectiveProxy ??= new EffectiveProxy({
    environment: process.env,
    log: createCategoryLogger('Proxy'),
  });
  return effectiveProxy;
}

export function getCurrentProxySnapshot(): ProxySnapshot {
  return getEffectiveProxy().current;
}

export function onEffectiveProxyChanged(listener: Listener): Dispose {
  return getEffectiveProxy().onChange(listener);
}
