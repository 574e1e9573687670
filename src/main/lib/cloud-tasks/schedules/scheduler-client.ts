import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import { type ApiRequest, sendApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import { SCHEDULER_PATH } from '#shared/cloud-schedules/records.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { SchedulerError } from './scheduler-error.ts';
import { parseSchedulerJson } from './scheduler-wire.ts';

const reasonTimeoutMs = 300;
const maxReasonBytes = 16 * 1024;

const codesByStatus: Readonly<Partial<Record<number, SchedulerError['code']>>> = {
  401: 'AUTH_REQUIRED',
  403: 'FORBIDDEN',
  409: 'CONFLICT',
};

export interface SchedulerRequest extends Pick<ApiRequest, 'method' | 'path' | 'query' | 'signal'> {
  body?: object;
}

/** Sends a request and returns the parsed answer. Every failure is a `SchedulerError`. */
export async function requestScheduler(
  { apiBaseUrl, token }: { apiBaseUrl: string; token: string },
  { body, ...request }: SchedulerRequest,
  fetch: typeof globalThis.fetch,
): Promise<unknown> {
  const { signal } = request;
  const fetchTask: typeof fetch = async (input, init) => {
    const response = await fetch(input, { ...init, redirect: 'error' });
    if (response.status !== 404) return response;
    throw new SchedulerError('NOT_FOUND', 404, await readDeletedTaskReason(response, signal));
  };
  const headers = {
    Authorization: `Bearer ${token}`,
    ...(body && { 'Content-Type': 'application/json' }),
  };
  const content = body && new TextEncoder().encode(toExactJson(body));
  const config = createApiConfigFor(apiBaseUrl + SCHEDULER_PATH);
  const response = await sendApiRequest(
    { ...request, headers, body: content },
    config,
    fetchTask,
  ).catch((error: unknown) => {
    if (error instanceof SchedulerError) throw error;
    throw new SchedulerError(signal?.aborted ? 'ABORTED' : 'NETWORK_UNAVAILABLE');
  });
  const { status, text = '', data } = response;
  if (status >= 200 && status < 300) return parseSchedulerJson(text);
  const code = errorCode(data);
  if (code === 'TASK_BUSY' || code === 'RESOURCE_UNAVAILABLE') {
    throw new SchedulerError(code, status);
  }
  const isTransient = status >= 500 || status === 408 || status === 429;
  const fallback = isTransient ? 'NETWORK_UNAVAILABLE' : 'PROTOCOL_UNSUPPORTED';
  throw new SchedulerError(codesByStatus[status] ?? fallback, status);
}

/** Returns "task_deleted" if the answer to a request for a task says so in a short and timely body. */
export async function readDeletedTaskReason(
  response: Response,
  signal?: AbortSignal,
): Promise<'task_deleted' | undefined> {
  const type = response.headers.get('content-type')?.split(';')[0]?.trim() ?? '';
  const isJson = type === 'application/json' || type.endsWith('+json');
  if (response.status !== 404 || !response.body || !isJson) {
    await response.body?.cancel().catch(() => {});
    return undefined;
  }
  const reader = response.body.getReader();
  const cancel = (): void => void reader.cancel().catch(() => {});
  const timer = setTimeout(cancel, reasonTimeoutMs);
  signal?.addEventListener('abort', cancel);
  if (signal?.aborted) cancel();
  try {
    const chunks: Uint8Array[] = [];
    let size = 0;
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      size += next.value.byteLength;
      if (size > maxReasonBytes) return undefined;
      chunks.push(next.value);
    }
    const body = parseJson(Buffer.concat(chunks).toString());
    return isRecord(body) && body.reason === 'task_deleted' ? 'task_deleted' : undefined;
  } catch {
    return undefined;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
    await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}
