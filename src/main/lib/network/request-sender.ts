import { isIPv4 } from 'node:net';
import type { Route } from './httpdns/address-routes.ts';
import type { AttemptLog } from './observation/attempt-log.ts';
import { guardPhaseObserver } from './observation/phase-observers.ts';
import { wrapResponseBody } from './observation/response-body.ts';
import { createSystemDnsObservation } from './observation/system-dns.ts';
import { isHostPrivate } from '#platform/sandbox-network/private-address.ts';
import {
  NETWORK_DIAGNOSTICS_OPERATION,
  NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER,
  NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK,
  NETWORK_RUNTIME_PHASE_OBSERVER,
  type NetworkRequestInit,
  type PhaseAttributes,
} from './request-options.ts';
import type { ProxyTransport } from './transport/proxy-transport.ts';
import { mayReplay } from './transport/replay.ts';

export interface RoutedRequest {
  input: string | URL | Request;
  init: NetworkRequestInit;
  url: URL;
  mode: string;
  attributes: PhaseAttributes;
}

interface RequestSenderOptions {
  transport: ProxyTransport;
  attempts: AttemptLog;
}

/** This header tells the server which resolved address the request used. */
const resolvedIpHeader = 'X-Dovri-HTTPDNS-IP';

/** Tries a request on one route after another until one responds. */
export class RequestSender {
  readonly #options: RequestSenderOptions;

  constructor(options: RequestSenderOptions) {
    this.#options = options;
  }

  async send(
    request: RoutedRequest,
    routes: Iterable<Route> | AsyncIterable<Route>,
  ): Promise<Response> {
    const { input, init } = request;
    let failure: unknown;
    for await (const route of routes) {
      if (route.address && !mayConnect(route.address, init)) {
        failure ??= new Error('Access to private network is blocked via resolved IP');
        continue;
      }
      try {
        const response = await this.#attempt(request, route);
        route.onAnswer?.();
        return response;
      } catch (error) {
        // An earlier error could say that nothing was sent, and the caller would repeat the request.
        if (!mayReplay(error, input, init)) throw error;
        // Prefer the error from the host's own address over those of its fallbacks.
        if (!route.address || !failure) failure = error;
      }
    }
    throw failure;
  }

  async #attempt(request: RoutedRequest, planned: Route): Promise<Response> {
    const route = { ...planned };
    const { input, init, url, mode } = request;
    const observer = guardPhaseObserver(init[NETWORK_RUNTIME_PHASE_OBSERVER]);
    const attributes = {
      ...request.attributes,
      'devizovev.network.route.mode': mode,
      'devizovev.network.route.source': route.source,
      'devizovev.network.resolution.ip_index': route.ipIndex,
      'devizovev.network.resolution.ip_total': route.ipTotal,
    };
    observer?.recordPhaseStart('resolve_route', { 'devizovev.network.route.mode': mode });
    observer?.recordPhaseEnd('resolve_route', { outcome: 'success', attributes });

    const dns = createSystemDnsObservation();
    const finish = this.#options.attempts.begin({
      clientRequestId: observer?.clientRequestId,
      operation: init[NETWORK_DIAGNOSTICS_OPERATION],
      method: init.method ?? (input instanceof Request ? input.method : 'GET'),
      url,
      mode,
    });
    const options: NetworkRequestInit = {
      ...this.#routeOptions(request, route),
      [NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER]: (source) => {
        route.source = source;
        attributes['devizovev.network.route.source'] = source;
        init[NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER]?.(source);
      },
    };
    observer?.recordPhaseStart('wait_headers');
    try {
      const response = await dns.run(() => this.#options.transport.proxiedFetch(input, options));
      const { status } = response;
      observer?.recordPhaseEnd('wait_headers', {
        outcome: 'success',
        statusCode: status,
        attributes,
      });
      finish({ route, outcome: 'success', status, dns: dns.finish() });
      return observer ? wrapResponseBody(response, observer) : response;
    } catch (error) {
      const signal = init.signal ?? (input instanceof Request ? input.signal : undefined);
      const outcome = signal?.aborted ? 'cancelled' : 'failure';
      observer?.recordPhaseEnd('wait_headers', { outcome, error, attributes });
      finish({ route, outcome, error, dns: dns.finish() });
      throw error;
    }
  }

  #routeOptions({ input, init, url }: RoutedRequest, route: Route): NetworkRequestInit {
    if (route.address) {
      const headers = new Headers(init.headers ?? (input instanceof Request ? input.headers : {}));
      headers.set(resolvedIpHeader, route.address);
      const dispatcher = this.#options.transport.getResolvedIpAgent(url.hostname, route.address);
      return { ...init, headers, dispatcher };
    }
    if (!route.responseTimeoutMs || !mayReplay(undefined, input, init)) return init;
    const given = init.dovriRequestTimeoutMs || Infinity;
    return { ...init, dovriRequestTimeoutMs: Math.min(given, route.responseTimeoutMs) };
  }
}

function mayConnect(address: string, init: NetworkRequestInit): boolean {
  if (!isIPv4(address)) return false;
  return init[NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK] === true || !isHostPrivate(address);
}
