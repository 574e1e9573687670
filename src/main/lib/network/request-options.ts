import type { Dispatcher } from 'undici';

/*
 * What a request through the network runtime can carry beside the standard options. The symbols are keys
 * that only code which imports them can set, so options that come from elsewhere never hold them.
 */

/** Hears how the request gets on. */
export const NETWORK_RUNTIME_PHASE_OBSERVER = Symbol('phase observer');
/** Names what the request is for, in the records of the diagnostics. */
export const NETWORK_DIAGNOSTICS_OPERATION = Symbol('diagnostics operation');
/** The request must not be sent twice. It does not follow redirects either. */
export const NETWORK_RUNTIME_NO_REPLAY = Symbol('no replay');
/** The request may reach addresses of private networks, whatever resolved its host name. */
export const NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK = Symbol('allow private network');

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
  /** How long the headers of the answer may take; five minutes if not given, 0 for ever. */
  dovriRequestTimeoutMs?: number;
  /**
   * How long the body may pause; five minutes if not given, 0 for ever. There is no limit for the whole
   * answer: a stream lives as long as something comes.
   */
  dovriBodyIdleTimeoutMs?: number;
  /** For servers on this machine: never through a proxy. */
  dovriLoopbackDirect?: boolean;
  /** Opens the connections if the request goes out directly. */
  dispatcher?: Pick<Dispatcher, 'dispatch'>;
  [NETWORK_RUNTIME_PHASE_OBSERVER]?: PhaseObserver;
  [NETWORK_DIAGNOSTICS_OPERATION]?: string;
  [NETWORK_RUNTIME_NO_REPLAY]?: boolean;
  [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]?: boolean;
}

/** Takes the place of the standard `fetch` wherever one is expected. */
export type NetworkFetch = (
  input: string | URL | Request,
  init?: NetworkRequestInit,
) => Promise<Response>;
