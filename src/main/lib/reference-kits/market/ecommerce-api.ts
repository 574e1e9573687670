import { randomUUID } from 'node:crypto';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient, ServiceError } from '#main/auth/api/service-client.ts';
import {
  getNuvikWorkClientHeaders,
  noReadRetry,
  type NuvikWorkApiConfig,
} from '#main/lib/config/product-api/api-config.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { errorName } from '#shared/errors.ts';
import { ecommerceApiPath } from '#shared/reference-kits/market.ts';
import { isRecord } from '#shared/json.ts';

const log = createCategoryLogger('EcommerceApi');

export interface EcommerceRequest {
  method?: string;
  headers?: Readonly<Record<string, string>>;
  /** Sent as JSON. */
  body?: unknown;
  formData?: FormData;
  /** Sends the request once: a redirect fails, and a rejected token is not replaced. */
  singleSend?: boolean;
  /** Called right before each attempt. */
  beforeSend?: () => void;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface EcommerceResult {
  ok: boolean;
  /** 0 if no answer arrived. */
  status: number;
  data: unknown;
}

interface Deps {
  getBaseUrl: () => string;
  createSession: (
    config: NuvikWorkApiConfig,
    options: { redirect: RequestRedirect },
  ) => Pick<NuvikWorkApiSession, 'request'>;
}

/** These say who is asking, and callers cannot replace them. */
const ownHeaders = ['accept', 'authorization', 'user-agent', 'x-request-id'];

export type FetchEcommerceApi = (
  path: string,
  options?: EcommerceRequest,
) => Promise<EcommerceResult>;

/**
 * Calls a service for online shops as the signed-in user. `path` lies below the address of those services. Failures are
 * returned, except for a request with two bodies, which throws a `TypeError`.
 */
export const fetchEcommerceApi: FetchEcommerceApi = createEcommerceApi({
  getBaseUrl: () => new URL(ecommerceApiPath, getOpenApiBaseUrl()).href,
  createSession: (config, { redirect }) =>
    new NuvikWorkApiSession({
      config,
      fetchImpl: (input, init) => getNetworkRuntime().getFetch()(input, { ...init, redirect }),
      resolveAuthManager: getAuthManagerV2,
    }),
});

export function createEcommerceApi({ getBaseUrl, createSession }: Deps): FetchEcommerceApi {
  return async (path, options = {}) => {
    const { method = 'POST', body, formData, singleSend = false, beforeSend } = options;
    if (body !== undefined && formData) {
      throw new TypeError('Ecommerce API body must be JSON or multipart');
    }
    if (!isEcommercePath(path, getBaseUrl())) {
      const code = 'ECOMMERCE_API_PATH_REJECTED';
      log.warn('Ecommerce API path rejected', { path, error: code });
      return { ok: false, status: 400, data: { code } };
    }
    const attempts: string[] = [];
    const startedAt = performance.now();
    const client = createServiceClient({
      baseUrl: getBaseUrl,
      readRetry: noReadRetry,
      errorCodes: { default: 'unavailable' },
      createSession: (config) =>
        createSession(config, { redirect: singleSend ? 'error' : 'follow' }),
      getClientHeaders: () => {
        const requestId = randomUUID();
        const [firstId] = attempts;
        if (firstId) {
          log.info('Ecommerce API retrying with refreshed token', { requestId: firstId });
        }
        attempts.push(requestId);
        log.info('Ecommerce API request', { requestId, attempt: attempts.length, method, path });
        return { ...getNuvikWorkClientHeaders(), 'X-Request-Id': requestId };
      },
    });
    const finish = (result: EcommerceResult, headers?: Headers): EcommerceResult => {
      const { ok, status, data } = result;
      log.info('Ecommerce API response', {
        requestId: attempts.at(-1),
        attempt: attempts.length,
        ok,
        status,
        elapsedMs: Math.round(performance.now() - startedAt),
        ...readDiagnosticFields(headers, data),
      });
      return result;
    };
    try {
      const { status, data, headers } = await client.send({
        method,
        path,
        json: body,
        body: formData,
        headers: withoutOwnHeaders(options.headers),
        recoverUnauthorized: !singleSend,
        beforeSend,
        timeoutMs: options.timeoutMs,
        signal: options.signal,
      });
      return finish({ ok: true, status, data }, headers);
    } catch (error) {
      return finish(describeFailure(error));
    }
  };
}

/** Returns whether the path leads to one of the services, and nowhere else with the user's token. */
export function isEcommercePath(path: string, baseUrl: string): boolean {
  if (!/^\/(?![/\\])/.test(path) || !URL.canParse(baseUrl + path)) return false;
  const [base, url] = [new URL(baseUrl), new URL(baseUrl + path)];
  return url.origin === base.origin && url.pathname.startsWith(`${base.pathname}/`);
}

function withoutOwnHeaders(headers: Readonly<Record<string, string>> = {}): Record<string, string> {
  const allowed = Object.entries(headers).filter(
    ([name]) => !ownHeaders.includes(name.toLowerCase()),
  );
  return Object.fromEntries(allowed);
}

function describeFailure(error: unknown): EcommerceResult {
  // The caller has stopped waiting, or the identity has changed.
  if (!(error instanceof ServiceError)) {
    return { ok: false, status: 0, data: { code: errorName(error) } };
  }
  const { reason, status = reason === 'signed-out' ? 401 : 0, payload } = error.failure;
  return { ok: false, status, data: payload ?? { code: reason } };
}

/** Returns what identifies a request in the logs of the service. */
function readDiagnosticFields(headers: Headers | undefined, data: unknown): Record<string, string> {
  const body = isRecord(data) ? data : {};
  const fields = {
    serverRequestId: headers?.get('x-request-id') ?? body.request_id,
    traceId:
      headers?.get('x-trace-id') ??
      headers?.get('trace-id') ??
      headers?.get('peltrix-traceid') ??
      body.trace_id,
    code: body.code,
    msg: body.msg,
  };
  return Object.fromEntries(
    Object.entries(fields).filter(
      (field): field is [string, string] => typeof field[1] === 'string',
    ),
  );
}
