import type { Dispatcher } from 'undici';
import { hasErrorCode } from '#shared/errors.ts';

/*
 * These are the extra options of a request through the network runtime. They use symbol keys, so that options
 * from untrusted input can never set them.
 */

/** Holds the observer of the request's phases. */
export const NETWORK_RUNTIME_PHASE_OBSERVER = Symbol('phase observer');
/** Names the request's purpose in diagnostic records. */
export const NETWORK_DIAGNOSTICS_OPERATION = Symbol('diagnostics operation');
/** Holds a function that learns the route when a request leaves directly although a proxy is set. */
export const NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER = Symbol('actual route observer');
/** Forbids sending the request twice, which includes following redirects. */
export const NETWORK_RUNTIME_NO_REPLAY = Symbol('no replay');
/** Allows the request to reach private addresses, whichever resolver supplied them. */
export const NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK = Symbol('allow private network');
/** Lets the request reach public servers only. See `toPublicFetch`. */
export const NETWORK_RUNTIME_PUBLIC_ONLY = Symbol('public only');

export type PhaseAttributes = Readonly<Record<string, string | number | boolean | undefined>>;

export interface PhaseEnd {
  outcome: 'success' | 'failure' | 'cancelled';
  error?: unknown;
  statusCode?: number;
  attributes?: PhaseAttributes;
}

export interface PhaseObserver {
  clientRequestId?: string;
  recordPhaseStart: (phase: string, attributes?: PhaseAttributes) => void;
  recordPhaseEnd: (phase: string, end: PhaseEnd) => void;
}

export interface NetworkRequestInit extends RequestInit {
  /** The time-out for the response headers. It defaults to five minutes; 0 disables it. */
  dovriRequestTimeoutMs?: number;
  /**
   * The idle time-out of the response body. It defaults to five minutes; 0 disables it. A stream has no overall
   * limit.
   */
  dovriBodyIdleTimeoutMs?: number;
  /** Bypasses the proxy, for servers on this machine. */
  dovriLoopbackDirect?: boolean;
  /** Opens the connections when no proxy is in use. */
  dispatcher?: Pick<Dispatcher, 'dispatch'>;
  [NETWORK_RUNTIME_PHASE_OBSERVER]?: PhaseObserver;
  [NETWORK_DIAGNOSTICS_OPERATION]?: string;
  [NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER]?: (route: 'direct') => void;
  [NETWORK_RUNTIME_NO_REPLAY]?: boolean;
  [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]?: boolean;
  [NETWORK_RUNTIME_PUBLIC_ONLY]?: boolean;
}

/** A function that is compatible with the standard `fetch`. */
export type NetworkFetch = (
  input: string | URL | Request,
  init?: NetworkRequestInit,
) => Promise<Response>;

/**
 * Returns a `fetch` for addresses that come from outside: from a model, a tool's output, a page or a package. It reaches
 * public servers only, sends none of the user's cookies, and returns redirects instead of following them. Otherwise it
 * throws "ADDRESS_NOT_PUBLIC".
 */
export function toPublicFetch(fetch: NetworkFetch): NetworkFetch {
  return async (input, init) => {
    try {
      return await fetch(input, {
        ...init,
        redirect: 'manual',
        credentials: 'omit',
        [NETWORK_RUNTIME_PUBLIC_ONLY]: true,
      });
    } catch (error) {
      // The HTTP library wraps what happened on connecting.
      const cause = error instanceof Error ? error.cause : undefined;
      throw hasErrorCode(cause, 'ADDRESS_NOT_PUBLIC') ? cause : error;
    }
  };
}

/** Returns the URL of a request. It names no class of the HTTP library, which can load as late as the request leaves. */
export function requestUrl(input: string | URL | Request): URL {
  return new URL(typeof input === 'string' || input instanceof URL ? input : input.url);
}
