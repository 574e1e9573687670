import type * as z from 'zod';
import {
  createApiConfigFor,
  type NuvikWorkApiConfig,
  type ReadRetry,
} from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError, type ErrorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { createApiSession } from '../accounts.ts';
import { LocalIdentityError } from '../identity/errors.ts';
import { guardCurrentIdentity } from '../identity/scope.ts';
import { ApiHttpError, ApiResponseError, isUnauthorized } from './api-http-error.ts';
import type { ApiRequestOptions, ApiResult, NuvikWorkApiSession } from './api-session.ts';

/** Why a call failed. */
export interface ServiceFailure {
  /**
   * - `signed-out`: nobody is signed in, or the service rejects even a new token.
   * - `refused`: the service answered with an error.
   * - `invalid`: the answer does not have the declared form.
   * - `unreachable`: no answer arrived in time, so the service may or may not have carried out the request.
   */
  reason: 'signed-out' | 'refused' | 'invalid' | 'unreachable';
  message: string;
  /** The service's own explanation, if it gave one. */
  explanation?: string;
  /** The HTTP status, unless no answer arrived. */
  status?: number;
  /** The service's own error code. */
  code?: string | number;
  requestId?: string;
  retryAfterMs?: number;
  /** The parsed body of an error. */
  payload?: unknown;
  cause?: unknown;
}

/** Names the area's error code for a code of the service, an HTTP status or a reason. `default` is for all others. */
export type ServiceErrorCodes = { default: ErrorCode } & Record<string, ErrorCode>;

export class ServiceError extends CodedError {
  readonly failure: ServiceFailure;

  constructor(code: ErrorCode, failure: ServiceFailure) {
    const { message, status, cause } = failure;
    super(code, { message, details: { kind: 'service', reason: code, status }, cause });
    this.failure = failure;
  }
}

/** Returns the content of a wrapped answer. `isRefused` marks an error that came with a success status. */
export type ServiceEnvelope = (body: unknown) => { content: unknown; isRefused?: boolean };

export interface ServiceClientOptions {
  /** Read for each call, because the account's deployment may change. */
  baseUrl: string | (() => string);
  /** Without it, the body itself is the content. */
  envelope?: ServiceEnvelope;
  /**
   * A function creates the error itself, for an area whose errors carry more than a code. Without codes, the error is an
   * `ApiHttpError`, an `AuthError`, or one with the code `API_UNREACHABLE` or `API_RESPONSE_INVALID`.
   */
  errorCodes?: ServiceErrorCodes | ((failure: ServiceFailure) => Error);
  /** Limits a whole call, including a token refresh and retries. */
  timeoutMs?: number;
  readRetry?: ReadRetry;
  getClientHeaders?: () => Record<string, string>;
  /** Replaces the signed-in account's session, for another transport or source of tokens. */
  createSession?: (config: NuvikWorkApiConfig) => Pick<NuvikWorkApiSession, 'request'>;
}

export interface ServiceRequest
  extends
    ApiRequest,
    Pick<ApiRequestOptions, 'recoverUnauthorized' | 'acceptNotModified' | 'allowAnonymous'> {
  timeoutMs?: number;
  /** Throws once the caller no longer wants the answer. It is called before each attempt and after the answer. */
  assertCurrent?: () => void;
  /** Called right before each attempt. If it throws, nothing is sent. */
  beforeSend?: () => void;
}

export interface ServiceClient {
  /** Returns the answer's content, checked with the schema. */
  call<Content>(request: ServiceRequest, schema: z.ZodType<Content>): Promise<Content>;
  /** Returns the unchecked answer with its status and headers, for protocols that use them. */
  send(request: ServiceRequest): Promise<ApiResult>;
}

const defaultTimeoutMs = 15_000;

/**
 * Creates a client of one of the product's services. A call acts for the identity that it started under and fails once
 * that is no longer active. Every other failure becomes one error of the area, except that the caller's own abort reason
 * and the errors of `assertCurrent` and `beforeSend` stay as they are.
 */
export function createServiceClient(options: ServiceClientOptions): ServiceClient {
  const { envelope = wholeBody } = options;

  const send = async (request: ServiceRequest): Promise<ApiResult> => {
    const check = guardRequest(request);
    const stopped: { reason?: unknown } = {};
    const beforeSend = (): void => {
      try {
        check();
        request.beforeSend?.();
      } catch (reason) {
        stopped.reason = reason;
        throw reason;
      }
    };
    check();
    const exchange = openExchange(options, request, beforeSend);
    const answer = await exchange().catch((error: unknown) => {
      if ('reason' in stopped) throw stopped.reason;
      // A caller who has left learns that, and not how the request ended.
      check();
      if (error instanceof LocalIdentityError) throw error;
      throw createError(options, describeFailure(error));
    });
    check();
    const { content, isRefused } = envelope(answer.data);
    if (isRefused) throw createError(options, { ...readRefusal(answer.data), ...factsOf(answer) });
    return { ...answer, data: content };
  };

  return {
    send,
    async call(request, schema) {
      const answer = await send(request);
      const parsed = schema.safeParse(answer.data);
      if (parsed.success) return parsed.data;
      const message = `Invalid answer to ${request.method} ${request.path}`;
      const { error: cause } = parsed;
      throw createError(options, { reason: 'invalid', message, ...factsOf(answer), cause });
    },
  };
}

const wholeBody: ServiceEnvelope = (content) => ({ content });

/** Reads the envelope `{ data }`, for services that wrap only some of their answers. */
export const dataEnvelope: ServiceEnvelope = (body) => ({
  content: isRecord(body) && isRecord(body.data) ? body.data : body,
});

/** Reads the envelope `{ code, data }`, whose code is "ok" or 0 for a success. A body without one is the content. */
export const codeAndDataEnvelope: ServiceEnvelope = (body) => {
  if (!isRecord(body)) return { content: body };
  const { code = 'ok' } = body;
  const isRefused = !['ok', '0', 0].includes(code as string | number);
  return { content: 'data' in body ? body.data : body, isRefused };
};

function guardRequest({ signal, assertCurrent }: ServiceRequest): () => void {
  const assertIdentity = guardCurrentIdentity();
  return () => {
    signal?.throwIfAborted();
    assertCurrent?.();
    assertIdentity();
  };
}

/** Prepares the exchange with the service. Throws if the service has no address. */
function openExchange(
  options: ServiceClientOptions,
  request: ServiceRequest,
  beforeSend: () => void,
): () => Promise<ApiResult> {
  const { baseUrl, getClientHeaders, createSession = createApiSession } = options;
  const { recoverUnauthorized, allowAnonymous, acceptNotModified, ...rest } = request;
  const { timeoutMs = options.timeoutMs ?? defaultTimeoutMs, ...message } = rest;
  const choices = { recoverUnauthorized, allowAnonymous, acceptNotModified, stayInSession: true };
  const address = typeof baseUrl === 'string' ? baseUrl : baseUrl();
  const config = createApiConfigFor(address, getClientHeaders);
  const { readRetry = config.readRetry } = options;
  const session = createSession({ ...config, timeoutMs, readRetry });
  return () =>
    withDeadline(
      timeoutMs,
      (signal) => session.request({ ...message, signal }, { ...choices, beforeSend }),
      { signal: request.signal, what: `${request.method} ${request.path}` },
    );
}

function createError({ errorCodes }: ServiceClientOptions, failure: ServiceFailure): Error {
  if (!errorCodes) return toApiError(failure);
  if (typeof errorCodes === 'function') return errorCodes(failure);
  const { code, status, reason } = failure;
  const known = [code, status, reason].find((name) => Object.hasOwn(errorCodes, name ?? ''));
  return new ServiceError(errorCodes[known ?? 'default'] ?? errorCodes.default, failure);
}

/** Returns the error of a failed call for an area without error codes of its own. */
export function toApiError({ reason, message, status, requestId, cause }: ServiceFailure): Error {
  if (reason === 'unreachable') return new CodedError('API_UNREACHABLE', { message, cause });
  return cause instanceof CodedError
    ? cause
    : new ApiResponseError(status ?? 0, message, requestId);
}

function describeFailure(cause: unknown): ServiceFailure {
  if (cause instanceof ApiHttpError) {
    const { status, payload, requestId, retryAfterMs, message } = cause;
    const refusal = readRefusal(payload, message);
    const reason = status === 401 ? 'signed-out' : 'refused';
    return { ...refusal, reason, status, requestId, retryAfterMs, cause };
  }
  const reason = isUnauthorized(cause) ? 'signed-out' : 'unreachable';
  return { reason, message: errorMessage(cause), cause };
}

/** Finds the service's own code and explanation, under the names that the services use. */
function readRefusal(
  payload: unknown,
  message = 'The service refused the request',
): ServiceFailure {
  const body = isRecord(payload) ? payload : {};
  const nested = isRecord(body.error) ? body.error : { message: body.error };
  const texts = [body.message, body.msg, nested.message];
  const explanation = texts.find((text): text is string => typeof text === 'string' && !!text);
  const codes = [body.code, body.error_code, nested.code];
  return {
    reason: 'refused',
    code: codes.find(
      (code): code is string | number => typeof code === 'string' || typeof code === 'number',
    ),
    message: explanation ?? message,
    explanation,
    payload,
  };
}

function factsOf({ status, requestId }: ApiResult): Pick<ServiceFailure, 'status' | 'requestId'> {
  return { status, requestId };
}
