import { AuthError } from '#main/auth/auth-error.ts';
import { isConnectFailure } from '#main/lib/network/network-error.ts';
import { downloadToFile, readBoundedBody } from '#main/lib/system/bounded-body.ts';
import type { MediaValues } from '#platform/media-router/endpoint.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { mediaTasksPath } from '#shared/media-service.ts';
import type { MediaGenerationContext } from '../context.ts';
import {
  MediaGenerationGatewayError,
  MediaGenerationSecurityError,
  MediaSubmissionError,
  MediaTaskHttpError,
  readErrorBody,
  readMediaHttpError,
  readTaskError,
} from '../errors.ts';
import type { MediaTaskRecord } from '../schema.ts';
import { type MediaTask, parseTask, phaseOf } from './media-task.ts';

/** Sends a request to the model service as the signed-in user. */
export type AuthenticatedToolRequest = (url: URL, init: RequestInit) => Promise<Response>;

interface Deps {
  getBaseUrl: () => string;
  request: AuthenticatedToolRequest;
  /** Downloads outputs that are stored elsewhere. It sends no credentials. */
  fetch: typeof globalThis.fetch;
  requestTimeoutMs?: number;
  log: CategoryLogger;
}

const defaultTimeoutMs = 60_000;
const maxTaskBytes = 1024 * 1024;
const maxOutputBytes = 1024 * 1024 * 1024;
const downloadTimeoutMs = 10 * 60_000;
const cancellationStates = {
  waiting: 'requested',
  working: 'processing',
  cancelled: 'cancelled',
  succeeded: 'terminal',
  failed: 'terminal',
} as const;

/** Submits, reads and cancels media tasks on the model service. */
export class MaasMediaGenerationGateway {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Throws `MediaSubmissionError`, whose state says whether the service may have taken the task. Once sent, a submission
   * is not cancelled with its turn, because only the answer names the task.
   */
  async submit(
    record: MediaTaskRecord,
    body: MediaValues,
    context: MediaGenerationContext,
  ): Promise<MediaTask> {
    const url = resolveMediaUrl(this.#deps.getBaseUrl(), record.route);
    const unknown = { taskId: record.id, state: 'submission_unknown' } as const;
    const submit = async (signal: AbortSignal): Promise<MediaTask> => {
      const response = await this.#send(
        url,
        { method: 'POST', body: JSON.stringify(body), signal },
        context,
      );
      const { ok, status, headers } = response;
      if (ok) return parseTask(await readJson(response), record.mediaType);
      throw new MediaSubmissionError({
        ...unknown,
        // A failing server may have started the task before it failed.
        ...(status < 500 && { state: 'rejected' }),
        status,
        upstreamRequestId: headers.get('x-request-id') ?? undefined,
        upstreamError: await readMediaHttpError(response),
      });
    };
    const timeoutMs = this.#deps.requestTimeoutMs ?? defaultTimeoutMs;
    const limits = { what: 'Media submission' };
    const task = await withDeadline(timeoutMs, submit, limits).catch((error: unknown) => {
      if (error instanceof MediaSubmissionError) throw error;
      // Without a token or a connection, nothing has been sent.
      const isUnsent = error instanceof AuthError || isConnectFailure(error);
      throw new MediaSubmissionError({ ...unknown, ...(isUnsent && { state: 'rejected' }) });
    });
    if (!task.taskId) throw new MediaSubmissionError(unknown);
    return task;
  }

  async getTask(record: MediaTaskRecord, context: MediaGenerationContext): Promise<MediaTask> {
    const { body, response } = await this.#requestTask('GET', record, context);
    const task = parseTask(body, record.mediaType);
    if (task.error) this.#logTaskFailure(task, record, context, response);
    return task;
  }

  /** Cancels a task that still waits. One that has started is left to finish. */
  async cancelTask(record: MediaTaskRecord, context: MediaGenerationContext) {
    let task = await this.getTask(record, context);
    if (phaseOf(task) === 'waiting') {
      await this.#requestTask('DELETE', record, context);
      task = await this.getTask(record, context);
    }
    return { task, cancellation: cancellationStates[phaseOf(task)] };
  }

  /** Downloads an output into a new file. Only the service's own origin gets the user's token. */
  async download(address: string, file: string, context: MediaGenerationContext): Promise<void> {
    const { getBaseUrl, request, fetch } = this.#deps;
    const url = new URL(address, getBaseUrl());
    const isOwn = url.origin === new URL(getBaseUrl()).origin;
    if (!isOwn && url.protocol !== 'https:')
      throw new MediaGenerationSecurityError('Media outputs require HTTPS URLs');
    const download = async (signal: AbortSignal): Promise<void> => {
      const response = await (isOwn ? request : fetch)(url, { signal });
      if (!response.ok) throw new MediaTaskHttpError(response.status);
      await downloadToFile(response, file, { maxBytes: maxOutputBytes });
    };
    await this.#withDeadline(context, download, downloadTimeoutMs);
  }

  #requestTask(
    method: string,
    record: MediaTaskRecord,
    context: MediaGenerationContext,
  ): Promise<{ body: unknown; response: Response }> {
    const route = `${mediaTasksPath}/${encodeURIComponent(record.upstreamTaskId ?? '')}`;
    return this.#withDeadline(context, async (signal) => {
      const response = await this.#send(
        resolveMediaUrl(this.#deps.getBaseUrl(), route),
        { method, signal },
        context,
      );
      if (!response.ok)
        throw new MediaGenerationGatewayError(response.status, await readErrorBody(response));
      return { body: await readJson(response), response };
    });
  }

  #send(
    url: URL,
    init: RequestInit,
    { sessionId, turnId }: MediaGenerationContext,
  ): Promise<Response> {
    const headers = {
      'content-type': 'application/json',
      'x-session-id': sessionId,
      'x-request-set-id': turnId,
    };
    return this.#deps.request(url, { ...init, headers, redirect: 'error' });
  }

  /** Drops a result that arrives after the call was cancelled or its turn ended. */
  async #withDeadline<Result>(
    { signal, assertActive }: MediaGenerationContext,
    request: (signal: AbortSignal) => Promise<Result>,
    timeoutMs = this.#deps.requestTimeoutMs ?? defaultTimeoutMs,
  ): Promise<Result> {
    assertActive();
    const result = await withDeadline(timeoutMs, request, { signal, what: 'Media request' });
    assertActive();
    return result;
  }

  #logTaskFailure(
    { status, error, raw }: MediaTask,
    record: MediaTaskRecord,
    context: MediaGenerationContext,
    { status: httpStatus, headers }: Response,
  ): void {
    const { id: taskId, upstreamTaskId, sessionId, route, mediaType, model } = record;
    const { turnId, toolCallId, subChatId: runtimeScopeId, traceId } = context;
    const submission = { submissionTurnId: record.turnId, submissionToolCallId: record.toolCallId };
    const task = { taskId, upstreamTaskId, sessionId, route, mediaType, model, status, error };
    this.#deps.log.warn('MaaS media task failed', {
      ...task,
      ...submission,
      turnId,
      toolCallId,
      runtimeScopeId,
      traceId,
      httpStatus,
      upstreamRequestId: headers.get('x-request-id') ?? undefined,
      upstreamError: readTaskError(raw),
    });
  }
}

/** Joins the service's address and a route. Throws for an address that could leak the token. */
export function resolveMediaUrl(baseUrl: string, route: string): URL {
  const url = URL.canParse(baseUrl) ? new URL(baseUrl) : undefined;
  const isLoopback =
    url?.protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname);
  if (
    !url ||
    !(url.protocol === 'https:' || isLoopback) ||
    url.username ||
    url.password ||
    url.search ||
    url.hash
  ) {
    throw new MediaGenerationSecurityError('Invalid MaaS media base URL');
  }
  if (!route.startsWith('/vendors/'))
    throw new MediaGenerationSecurityError('Invalid MaaS media route');
  url.pathname = url.pathname.replace(/(?:\/v1)?(?<!\/)\/*$/, '') + route;
  return url;
}

async function readJson(response: Response): Promise<unknown> {
  return parseJson(new TextDecoder().decode(await readBoundedBody(response, maxTaskBytes)));
}
