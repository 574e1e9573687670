import * as z from 'zod';
import { summarizeProxy } from '#main/lib/network/transport/proxy-address.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  closeRoute,
  createProxyRoute,
  fetchByRoute,
  type ProxyRoute,
} from '../../worker-kit/proxied-fetch.ts';
import type { AddressMap } from '../cloud.ts';

export const proxySnapshotSchema = z.object({
  source: z.string(),
  proxyUrl: z.string().nullish(),
  noProxy: z.string().nullish(),
  reason: z.string().optional(),
});

export type WorkerProxySnapshot = z.infer<typeof proxySnapshotSchema>;

export interface AppliedProxy {
  success: true;
  source: string;
  mode: ProxyRoute['mode'];
  hasProxy: boolean;
  scheme?: string;
}

export type WorkerFetch = (url: string, init?: RequestInit) => Promise<Response>;

const unsupportedBodyError = 'Unsupported Microsoft 365 SOCKS request body type';

/** Sends every request of the worker, through the proxy that the host has named last. */
export class WorkerNetwork {
  readonly mapAddress: AddressMap;
  #route: ProxyRoute = { mode: 'direct' };
  #generation = 0;

  constructor(mapAddress: AddressMap) {
    this.mapAddress = mapAddress;
  }

  /** Grows with every proxy snapshot, so that a failure can be attributed to the proxy in use. */
  get generation(): number {
    return this.#generation;
  }

  readonly fetch: WorkerFetch = async (url, init) => {
    try {
      return await fetchByRoute(this.#route, this.mapAddress(url), init);
    } catch (cause) {
      if (init?.signal?.aborted) throw cause;
      const code = errorCode(cause) ?? errorCode(cause instanceof Error && cause.cause);
      const reason = code ? ` (${code})` : '';
      throw new Error(`${new URL(url).hostname} cannot be reached${reason}`, { cause });
    }
  };

  /** Replaces the proxy. Throws for an invalid URL, and requests go directly from then on. */
  async applyMicrosoft365WorkerProxy(
    { source, proxyUrl, noProxy, reason }: WorkerProxySnapshot,
    log: CategoryLogger,
  ): Promise<AppliedProxy> {
    const generation = ++this.#generation;
    closeRoute(this.#route);
    this.#route = { mode: 'direct' };
    const address = proxyUrl?.trim();
    const hasNoProxy = Boolean(noProxy);
    if (!address) {
      log.info('Microsoft 365 worker proxy cleared', { source, reason, hasNoProxy });
      return { success: true, source: 'direct', mode: 'direct', hasProxy: false };
    }
    const options = { noProxy: noProxy ?? undefined, unsupportedBodyError };
    const route = await createProxyRoute(address, options);
    // The first proxy of a kind loads its library, and a later snapshot may overtake that.
    if (generation === this.#generation) this.#route = route;
    else closeRoute(route);
    const { scheme, host, port } = summarizeProxy(address);
    log.info('Microsoft 365 worker proxy applied', {
      source,
      reason,
      scheme,
      host,
      port,
      hasNoProxy,
    });
    return { success: true, source, mode: route.mode, hasProxy: true, scheme };
  }
}
