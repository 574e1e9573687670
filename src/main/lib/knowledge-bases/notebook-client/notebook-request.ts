import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import {
  codeAndDataEnvelope,
  createServiceClient,
  type ServiceFailure,
  toApiError,
} from '#main/auth/api/service-client.ts';
import { noReadRetry } from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { type NotebookRequest, uploadedFileSchema } from '#shared/knowledge-bases/records.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  createNotebookTokens,
  type NotebookTokenSource,
  type TokenWaitOptions,
} from './notebook-tokens.ts';

interface NotebookRequestOptions extends TokenWaitOptions {
  apiBaseUrl: string;
  /** Without it, the requests are anonymous. */
  authTokenService?: NotebookTokenSource;
  orgId?: string;
  extraHeaders?: Record<string, string>;
  timeoutMs?: number;
  fetchImpl?: typeof globalThis.fetch;
  log: CategoryLogger;
}

export type SendNotebookRequest = (request: NotebookRequest) => Promise<unknown>;

const defaultTimeoutMs = 30_000;
const organizationHeader = 'X-NuvikWork-Org-Id';

/** Creates a function that sends requests to the notebook service and returns the content of its answers. */
export function createNotebookRequest(options: NotebookRequestOptions): SendNotebookRequest {
  const { apiBaseUrl, authTokenService, orgId, extraHeaders = {}, log } = options;
  const { timeoutMs = defaultTimeoutMs, fetchImpl = fetch } = options;
  const tokens = createNotebookTokens(authTokenService, options);
  return async (request) => {
    const client = createServiceClient({
      baseUrl: apiBaseUrl,
      envelope: codeAndDataEnvelope,
      errorCodes: (failure) => toNotebookError(failure, request, log),
      timeoutMs,
      readRetry: noReadRetry,
      getClientHeaders: () => extraHeaders,
      createSession: (config) =>
        new NuvikWorkApiSession({ config, fetchImpl, resolveAuthManager: () => tokens }),
    });
    const message = buildNotebookFetchRequest(apiBaseUrl, withTovuNotebookOrgId(request, orgId));
    return (await client.send({ ...message, allowAnonymous: !authTokenService })).data;
  };
}

function withTovuNotebookOrgId(request: NotebookRequest, orgId: string | undefined) {
  if (!orgId) return request;
  return { ...request, headers: { [organizationHeader]: orgId, ...request.headers } };
}

function buildNotebookFetchRequest(
  apiBaseUrl: string,
  { method, url: path, params, headers, formData }: NotebookRequest,
): ApiRequest {
  const base = apiBaseUrl.replace(/\/$/, '');
  // Escaped dots would lead to the account's other services.
  if (!new URL(base + path).href.startsWith(`${base}/`)) {
    throw new CodedError('NOTEBOOK_REQUEST_FAILED', { message: `Invalid notebook path: ${path}` });
  }
  const request = { method, path, headers };
  if (!params) return request;
  if (method !== 'GET')
    return formData ? { ...request, body: buildFormData(params) } : { ...request, json: params };
  const given = Object.entries(params).filter(([, value]) => value !== undefined && value !== null);
  const query = Object.fromEntries(given.map(([name, value]) => [name, toText(value)]));
  return { ...request, query };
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

/** Returns an error with the service's own message. */
function toNotebookError(
  failure: ServiceFailure,
  { url, silentErrorCodes = [] }: NotebookRequest,
  log: CategoryLogger,
): Error {
  const { reason, status, cause } = failure;
  if (status === undefined) {
    const message = 'Lomira notebook auth token unavailable';
    return reason === 'signed-out'
      ? new CodedError('NOTEBOOK_REQUEST_FAILED', { message, cause })
      : toApiError(failure);
  }
  const statusText = cause instanceof ApiHttpError ? cause.statusText : '';
  const message = failure.explanation ?? (statusText || `HTTP ${status}`);
  const level = silentErrorCodes.some((code) => String(code) === String(status)) ? 'debug' : 'warn';
  log[level]('Lomira notebook request failed', { status, url, message });
  return new CodedError('NOTEBOOK_REQUEST_FAILED', { message, cause });
}
