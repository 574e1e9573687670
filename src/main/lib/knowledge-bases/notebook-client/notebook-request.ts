import { type NotebookRequest, uploadedFileSchema } from '#shared/knowledge-bases/records.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  getRequestHeaders,
  type HeaderOptions,
  type NotebookTokenSource,
} from './request-headers.ts';

interface NotebookRequestOptions extends HeaderOptions {
  apiBaseUrl: string;
  authTokenService?: NotebookTokenSource;
  orgId?: string;
  timeoutMs?: number;
  fetchImpl?: (url: string, init: RequestInit) => Promise<Response>;
  log: CategoryLogger;
}

export type SendNotebookRequest = (request: NotebookRequest) => Promise<unknown>;

const defaultTimeoutMs = 30_000;
const organizationHeader = 'X-NuvikWork-Org-Id';

/** Creates a function that sends requests to the notebook service. A request refused for its token is sent again once. */
export function createNotebookRequest(options: NotebookRequestOptions): SendNotebookRequest {
  const { apiBaseUrl, authTokenService, orgId, timeoutMs = defaultTimeoutMs, log } = options;
  const { fetchImpl = fetch } = options;

  /** Returns undefined for a first attempt whose token was refused. */
  const attempt = async (
    request: NotebookRequest,
    isRetry: boolean,
  ): Promise<{ answer: unknown } | undefined> => {
    const controller = new AbortController();
    const timer = setTimeout(() => controller.abort(), timeoutMs);
    try {
      const headers = await getRequestHeaders(authTokenService, isRetry, options);
      const { url, init } = buildNotebookFetchRequest(
        apiBaseUrl,
        withTovuNotebookOrgId(request, orgId),
        headers,
        controller.signal,
      );
      const response = await fetchImpl(url, init);
      if (response.status === 401 && !isRetry) {
        await response.body?.cancel();
        return undefined;
      }
      return { answer: await readNotebookResponse(response, request, log) };
    } finally {
      clearTimeout(timer);
    }
  };

  return async (request) => {
    const result = (await attempt(request, false)) ?? (await attempt(request, true));
    return result?.answer;
  };
}

function withTovuNotebookOrgId(request: NotebookRequest, orgId: string | undefined) {
  if (!orgId) return request;
  return { ...request, headers: { [organizationHeader]: orgId, ...request.headers } };
}

export function buildNotebookFetchRequest(
  apiBaseUrl: string,
  { method, url: path, params, headers: ownHeaders, formData }: NotebookRequest,
  headers: Record<string, string>,
  signal: AbortSignal,
): { url: string; init: RequestInit } {
  const base = apiBaseUrl.replace(/\/$/, '');
  const url = new URL(base + path);
  // Escaped dots would lead to the account's other services.
  if (!url.href.startsWith(`${base}/`)) throw new Error(`Invalid notebook path: ${path}`);
  const merged = new Headers(headers);
  for (const [name, value] of Object.entries(ownHeaders ?? {})) merged.set(name, value);
  const init: RequestInit = { method, headers: merged, signal };
  if (method === 'GET') {
    for (const [name, value] of Object.entries(params ?? {})) {
      if (value !== undefined && value !== null) url.searchParams.set(name, toText(value));
    }
  } else if (params && formData) {
    init.body = buildFormData(params);
  } else if (params) {
    if (!merged.has('Content-Type')) merged.set('Content-Type', 'application/json');
    init.body = JSON.stringify(params);
  }
  return { url: url.href, init };
}

function buildFormData(params: Record<string, unknown>): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(params)) {
    const file = uploadedFileSchema.safeParse(value).data;
    if (file) form.set(name, new File([file.bytes], file.name, { type: file.type }));
    else if (value !== undefined && value !== null) form.set(name, toText(value));
  }
  return form;
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** Returns the content of an answer. Throws an error with the service's own message if it refused the request. */
export async function readNotebookResponse(
  response: Response,
  { url, silentErrorCodes = [] }: NotebookRequest,
  log: CategoryLogger,
): Promise<unknown> {
  const body = parseJson(await response.text());
  if (response.ok) return unwrapNotebookResponse(body);
  const { status } = response;
  const message = getResponseErrorMessage(body) || response.statusText || `HTTP ${status}`;
  const level = silentErrorCodes.some((code) => String(code) === String(status)) ? 'debug' : 'warn';
  log[level]('Lomira notebook request failed', { status, url, message });
  throw new Error(message);
}

function getResponseErrorMessage(body: unknown): string | undefined {
  if (!isRecord(body)) return undefined;
  const nested = isRecord(body.error) ? body.error.message : body.error;
  return [body.message, body.msg, nested].find(
    (text): text is string => typeof text === 'string' && text !== '',
  );
}

/** Some deployments wrap their answers in a record with a code. */
function unwrapNotebookResponse(body: unknown): unknown {
  return isRecord(body) && 'code' in body && 'data' in body ? body.data : body;
}
