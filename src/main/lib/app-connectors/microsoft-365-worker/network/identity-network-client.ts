import type { INetworkModule, NetworkRequestOptions, NetworkResponse } from '@azure/msal-node';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readRefusal } from './login-authority-probe.ts';
import { recordRequestEvidence, recordResponseEvidence } from './request-evidence.ts';
import type { WorkerFetch, WorkerNetwork } from './worker-network.ts';

interface IdentityRequest {
  url: string;
  method: 'GET' | 'POST';
  options?: NetworkRequestOptions;
  timeoutMs?: number;
}

/** The library sets no limit for most of its requests. */
const defaultTimeoutMs = 30_000;

const routed = new WeakSet<object>();

/**
 * Sends the identity library's requests through the worker's proxy. `manager.configuration` is what the library's
 * application will be created with. Returns false if it cannot be changed; the library then connects by itself.
 */
export function routeMsalNetworkThroughProxy(
  manager: { configuration?: { system?: unknown } },
  network: Pick<WorkerNetwork, 'fetch' | 'generation'>,
  log: CategoryLogger,
): boolean {
  const system = manager.configuration?.system;
  if (!isRecord(system)) {
    log.warn('Skipping Microsoft 365 MSAL proxy injection because MSAL config is unavailable');
    return false;
  }
  if (routed.has(system)) return true;
  const client = createIdentityNetworkClient(network.fetch);
  recordRequestEvidence(client, { getGeneration: () => network.generation, canProbe: false });
  system.networkClient = client;
  routed.add(system);
  log.info('Microsoft 365 MSAL network client routed through proxy runtime');
  return true;
}

export function createIdentityNetworkClient(fetch: WorkerFetch): INetworkModule {
  return {
    sendGetRequestAsync: (url, options, timeoutMs = defaultTimeoutMs) =>
      sendIdentityNetworkRequest(fetch, { url, method: 'GET', options, timeoutMs }),
    sendPostRequestAsync: (
      url: string,
      options?: NetworkRequestOptions,
      timeoutMs = defaultTimeoutMs,
    ) => sendIdentityNetworkRequest(fetch, { url, method: 'POST', options, timeoutMs }),
  };
}

async function sendIdentityNetworkRequest<Body>(
  fetch: WorkerFetch,
  { url, method, options, timeoutMs }: IdentityRequest,
): Promise<NetworkResponse<Body>> {
  const timeout = new AbortController();
  const timer =
    timeoutMs &&
    setTimeout(() => timeout.abort(new Error(`Request time out after ${timeoutMs}ms`)), timeoutMs);
  try {
    const response = await fetch(url, {
      method,
      headers: options?.headers,
      body: method === 'POST' ? options?.body : undefined,
      signal: timeout.signal,
    });
    const headers = Object.fromEntries(response.headers);
    const text = await response.text();
    recordResponseEvidence(readRefusal(response.url || url, response));
    const body = parseJson(text) ?? describeUnreadableResponse(response, headers);
    return { headers, body: body as Body, status: response.status };
  } catch (error) {
    throw await toLibraryError(error);
  } finally {
    clearTimeout(timer);
  }
}

/** The identity library replaces every error but its own by one without a reason. */
async function toLibraryError(cause: unknown): Promise<Error> {
  const { AuthError } = await import('@azure/msal-node');
  const message = errorMessage(cause);
  return Object.assign(new AuthError('network_error', '', message), { message, cause });
}

/** The identity library expects an error object, and its own client words it in this way. */
function describeUnreadableResponse(
  { status, statusText }: Response,
  headers: Record<string, string>,
): { error: string; error_description: string } {
  const [error, opening] =
    status >= 400 && status < 500
      ? ['client_error', 'A client']
      : status >= 500 && status < 600
        ? ['server_error', 'A server']
        : ['unknown_error', 'An unknown'];
  const lines = [
    `${opening} error occured.`,
    `Http status code: ${status}`,
    `Http status message: ${statusText || 'Unknown'}`,
    `Headers: ${JSON.stringify(headers)}`,
  ];
  return { error, error_description: lines.join('\n') };
}
