import { randomUUID } from 'node:crypto';
import { ApiHttpError, requestIdOf } from '#main/auth/api/api-http-error.ts';
import { executeAuthFetch } from '#main/auth/api/auth-fetch.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

export interface CloudTaskHttpRequest {
  baseUrl: string;
  path: string;
  method?: string;
  headers?: Readonly<Record<string, string>>;
  /** A list repeats its name for each value. */
  params?: Readonly<
    Record<string, string | number | boolean | readonly (string | number)[] | undefined>
  >;
  /** The request's body, which is sent as JSON. */
  json?: unknown;
  signal?: AbortSignal;
  timeoutMs?: number;
  maxBytes?: number;
}

interface CloudTaskHttpResponse {
  status: number;
  data: unknown;
}

interface Options {
  /** Throws if the answer does not have the expected form. */
  validate?: (response: CloudTaskHttpResponse) => void;
  fetch?: typeof globalThis.fetch;
}

const defaultTimeoutMs = 30_000;
const defaultMaxBytes = 2 * 1024 * 1024;

/** Anything else could be content. */
function isSafeId(id: unknown): id is string {
  return typeof id === 'string' && /^[\w.:-]{1,128}$/.test(id);
}

/**
 * Sends one request to a cloud task service and logs its stages, without the body or the token. Redirects are not
 * followed. Throws `ApiHttpError` for an error status, and any other failure as it is.
 */
export async function requestCloudTaskHttp(
  category: string,
  operation: string,
  request: CloudTaskHttpRequest,
  { validate, fetch = executeAuthFetch }: Options = {},
): Promise<CloudTaskHttpResponse> {
  const { method = 'GET', signal, timeoutMs = defaultTimeoutMs } = request;
  const url = urlOf(request);
  const fields = { operation, method: method.toUpperCase(), origin: url.origin };
  const diagnostics = startHttpRequestDiagnostics(category, fields);
  let data: unknown;
  try {
    const headers = { ...request.headers, 'X-Request-Id': diagnostics.requestId };
    const response = await withDeadline(
      timeoutMs,
      async (limited) => {
        const answer = await fetch(url, {
          method: fields.method,
          headers: { ...headers, ...(request.json !== undefined && jsonHeaders) },
          body: request.json === undefined ? undefined : JSON.stringify(request.json),
          redirect: 'error',
          signal: limited,
        });
        diagnostics.received(answer.status, requestIdOf(answer.headers));
        const body = await readBoundedBody(answer, request.maxBytes ?? defaultMaxBytes);
        const text = new TextDecoder().decode(body);
        data = parseJson(text);
        const { status, headers: received, statusText } = answer;
        if (!answer.ok)
          throw new ApiHttpError({ status, headers: received, data, text, statusText });
        return { status, data };
      },
      { signal, what: `${fields.method} ${request.path}` },
    );
    validate?.(response);
    diagnostics.completed(data);
    return response;
  } catch (error) {
    diagnostics.failed(reasonOf(error, signal), data, error);
    throw error;
  }
}

const jsonHeaders = { 'Content-Type': 'application/json' };

/** Logs the stages of one request under one id. Logging never delays the request. */
function startHttpRequestDiagnostics(category: string, fields: Readonly<Record<string, unknown>>) {
  const log = createCategoryLogger(category);
  const requestId = randomUUID();
  const startedAt = performance.now();
  let httpStatus: number | undefined;
  let serverRequestId: string | undefined;
  const noteServerId = (id: unknown): void => {
    if (isSafeId(id)) serverRequestId = id;
  };
  const write = (level: 'info' | 'warn', event: string, extra: object = {}): void => {
    const entry = {
      ...fields,
      requestId,
      httpStatus,
      ...(serverRequestId !== requestId && { serverRequestId }),
      durationMs: Math.round(performance.now() - startedAt),
      at: new Date().toISOString(),
      ...extra,
    };
    setImmediate(() => log[level](`HTTP request ${event}`, entry)).unref();
  };
  const noteBody = (body: unknown): void => noteServerId(isRecord(body) && body.request_id);
  write('info', 'sent');
  return {
    requestId,
    received(status: number, serverId?: string): void {
      httpStatus = status;
      noteServerId(serverId);
      write('info', 'response received');
    },
    completed(body: unknown): void {
      noteBody(body);
      write('info', 'completed');
    },
    failed(reason: string, body: unknown, error: unknown): void {
      noteBody(body);
      const { trace_id: traceId, code: serverCode } = isRecord(body) ? body : {};
      const details = Object.entries({ traceId, serverCode }).filter(([, id]) => isSafeId(id));
      write('warn', 'failed', {
        reason,
        errorCode: errorCode(error),
        ...Object.fromEntries(details),
      });
    },
  };
}

function reasonOf(error: unknown, signal: AbortSignal | undefined): string {
  if (signal?.aborted) return 'cancelled';
  if (error instanceof DeadlineError) return 'timeout';
  const isTransport = error instanceof ApiHttpError || error instanceof TypeError;
  return isTransport ? 'http_or_transport_error' : 'response_validation_error';
}

function urlOf({ baseUrl, path, params = {} }: CloudTaskHttpRequest): URL {
  const url = new URL(
    path === '' ? baseUrl : `${baseUrl.replace(/(?<!\/)\/+$/, '')}/${path.replace(/^\/+/, '')}`,
  );
  for (const [name, value] of Object.entries(params)) {
    const values = Array.isArray(value) ? value : [value];
    for (const one of values) if (one !== undefined) url.searchParams.append(name, String(one));
  }
  return url;
}
