import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { FeishuAddresses, FeishuBrand } from './addresses.ts';

/** How the platform answers every request. `code` is 0 if it succeeded. */
export interface FeishuAnswer<Data = Record<string, unknown>> {
  code?: number;
  msg?: string;
  data?: Data;
}

export interface FeishuApiDeps {
  brand: FeishuBrand;
  appId: string;
  appSecret: string;
  addresses: FeishuAddresses;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
  /** Cancels every request when the channel has stopped. */
  signal?: AbortSignal;
}

interface CallOptions {
  method?: string;
  /** JSON unless it is a form. */
  body?: Record<string, unknown> | FormData;
  contentType?: string;
  timeoutMs?: number;
  /** Extra options of the network runtime, such as a dispatcher. */
  init?: RequestInit;
}

const tokenReserveMs = 60_000;
const defaultTimeoutMs = 15_000;
const rateLimitCode = 99_991_400;
const maxRateLimitRetries = 4;
const maxRateLimitWaitMs = 30_000;

/** Sends requests as one application of the platform, with its access token and within its rate limits. */
export class FeishuApi {
  readonly brand: FeishuBrand;
  readonly addresses: FeishuAddresses;
  readonly log: CategoryLogger;
  readonly signal?: AbortSignal;
  readonly #deps: FeishuApiDeps;
  #token?: { token: string; expiresAt: number };

  constructor(deps: FeishuApiDeps) {
    this.#deps = deps;
    this.brand = deps.brand;
    this.addresses = deps.addresses;
    this.log = deps.log;
    this.signal = deps.signal;
  }

  get credentials(): { app_id: string; app_secret: string } {
    return { app_id: this.#deps.appId, app_secret: this.#deps.appSecret };
  }

  /** Returns the application's token. The cache is this object's, so a token never outlives its credentials. */
  async getTenantToken(): Promise<string> {
    if (this.#token && this.#token.expiresAt - Date.now() > tokenReserveMs) {
      return this.#token.token;
    }
    this.log.debug('Refreshing tenant access token');
    const startedAt = Date.now();
    const url = `${this.addresses.openApi}/auth/v3/tenant_access_token/internal`;
    const response = await this.send(url, { method: 'POST', body: this.credentials });
    if (!response.ok) {
      throw new Error(`Failed to get tenant token: ${response.status} ${response.statusText}`);
    }
    const answer = (await response.json()) as FeishuAnswer & {
      tenant_access_token: string;
      expire: number;
    };
    if (answer.code !== 0) throw new Error(`Tenant token error: ${answer.msg}`);
    this.#token = {
      token: answer.tenant_access_token,
      expiresAt: startedAt + answer.expire * 1000,
    };
    this.log.debug('Tenant access token refreshed');
    return answer.tenant_access_token;
  }

  /** Sends a request with the application's token. `path` belongs to the open API unless it is a whole address. */
  async call(path: string, options: CallOptions = {}): Promise<Response> {
    const url = path.startsWith('/') ? this.addresses.openApi + path : path;
    return this.send(url, options, await this.getTenantToken());
  }

  /** Sends a request. Waits and repeats it if the platform refuses it because of a rate limit. */
  async send(url: string, options: CallOptions = {}, token?: string): Promise<Response> {
    for (let attempt = 0; ; attempt++) {
      const response = await this.#sendOnce(url, options, token);
      if (attempt === maxRateLimitRetries || !(await isRateLimited(response))) return response;
      const waitMs = readRateLimitWait(response, attempt);
      this.log.debug('Waiting for the rate limit', { attempt: attempt + 1, waitMs });
      await response.body?.cancel();
      await delay(waitMs, this.signal);
    }
  }

  #sendOnce(url: string, options: CallOptions, token?: string): Promise<Response> {
    const { method = 'GET', body, contentType = 'application/json', init } = options;
    const time = AbortSignal.timeout(options.timeoutMs ?? defaultTimeoutMs);
    const { signal } = this;
    return this.#deps.fetch(url, {
      ...init,
      method,
      headers: {
        // A form sets its own type, which names the boundary.
        ...(body && !(body instanceof FormData) && { 'Content-Type': contentType }),
        ...(token && { Authorization: `Bearer ${token}` }),
      },
      ...(body && { body: body instanceof FormData ? body : JSON.stringify(body) }),
      redirect: 'error',
      signal: signal ? AbortSignal.any([signal, time]) : time,
    });
  }
}

async function isRateLimited(response: Response): Promise<boolean> {
  if (response.status === 429) return true;
  if (response.status !== 400) return false;
  const answer = (await response
    .clone()
    .json()
    .catch(() => undefined)) as FeishuAnswer | undefined;
  return answer?.code === rateLimitCode;
}

function readRateLimitWait({ headers }: Response, attempt: number): number {
  const seconds = Number(headers.get('x-ogw-ratelimit-reset') ?? headers.get('retry-after'));
  const waitMs = seconds > 0 ? seconds * 1000 : backoffDelay(attempt, { firstMs: 500 });
  return Math.min(waitMs, maxRateLimitWaitMs);
}
