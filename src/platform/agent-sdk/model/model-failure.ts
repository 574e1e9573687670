import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { createTranslate } from '#shared/locale/texts.ts';
import { ownServerTexts } from '#shared/locale/texts/own-servers.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import {
  isContextOverflow,
  readErrorMessage,
  rejectsImages,
} from '#shared/model-api/server-errors.ts';
import type { SdkFailureSource } from '#shared/model-api/sdk-messages.ts';

const translate = createTranslate(ownServerTexts);

export type ModelFailureKind =
  | 'authentication-required'
  /** The model is not set up correctly. The reason tells the user what to change. */
  | 'setup-required'
  | 'credit-exhausted'
  | 'permission-denied'
  | 'model-not-found'
  | 'context-window-exceeded'
  | 'content-policy'
  | 'unsupported-media'
  | 'invalid-request'
  | 'rate-limited'
  | 'server-overloaded'
  /** The provider behind the gateway has failed. */
  | 'dependency-unavailable'
  | 'server-error'
  /** The model does not come to an end: it keeps reaching its output limit, or making calls that fail. */
  | 'runtime-limit'
  | 'timeout'
  | 'network';

const kindsByStatus: Record<number, ModelFailureKind> = {
  401: 'authentication-required',
  402: 'credit-exhausted',
  403: 'permission-denied',
  404: 'model-not-found',
  408: 'timeout',
  413: 'context-window-exceeded',
  415: 'unsupported-media',
  424: 'dependency-unavailable',
  428: 'setup-required',
  429: 'rate-limited',
  529: 'server-overloaded',
};

/** Maps the errors inside a stream, which have no HTTP status, to the equivalent one. */
const statusByType = lookupTable<number>({
  authentication_error: 401,
  billing_error: 402,
  permission_error: 403,
  not_found_error: 404,
  request_too_large: 413,
  rate_limit_error: 429,
  overloaded_error: 529,
  timeout_error: 408,
  invalid_request_error: 400,
  rate_limit_exceeded: 429,
  invalid_prompt: 400,
});

const transientKinds = new Set<ModelFailureKind>([
  'rate-limited',
  'server-overloaded',
  'dependency-unavailable',
  'server-error',
  'timeout',
  'network',
]);

/** Marks the failure of an answer that was sent, but not in the expected format. */
export const unreadableAnswer = 'unreadable_answer';

const creditExhausted = /credit balance is too low|insufficient[ _](?:quota|balance|credits)/i;

interface ModelFailureOptions {
  cause?: unknown;
  retryAfter?: number;
  source?: SdkFailureSource;
}

/** Reports why a model request failed. */
export class ModelFailure extends CodedError {
  readonly kind: ModelFailureKind;
  /** The message of the server or of the network error. */
  readonly reason: string;
  /** The delay in milliseconds that the server asks for before a retry. */
  readonly retryAfter: number | undefined;
  /** The status, codes and request id that came with the failure. */
  readonly source: SdkFailureSource;

  constructor(kind: ModelFailureKind, reason: string, options: ModelFailureOptions = {}) {
    super('MODEL_REQUEST_FAILED', { details: { kind, reason }, cause: options.cause });
    this.kind = kind;
    this.reason = reason;
    this.retryAfter = options.retryAfter;
    this.source = options.source ?? {};
  }

  /** Returns whether a retry of the same request may succeed. */
  get isTransient(): boolean {
    return transientKinds.has(this.kind);
  }
}

/** Returns the server's message for a model failure, and the error's message otherwise. */
export function failureReason(error: unknown): string {
  return error instanceof ModelFailure ? error.reason : errorMessage(error);
}

/** Wraps any error of a request as a `ModelFailure`. */
export function toModelFailure(error: unknown): ModelFailure {
  if (error instanceof ModelFailure) return error;
  const cause = error instanceof Error ? error.cause : undefined;
  // Node's fetch only says "fetch failed" and puts the reason in the cause.
  const reason = errorMessage(cause ?? error);
  const code = errorCode(cause) ?? errorCode(error);
  return new ModelFailure('network', reason, { cause: error, source: code ? { code } : {} });
}

export function isContextFailure(error: unknown): error is ModelFailure {
  return error instanceof ModelFailure && error.kind === 'context-window-exceeded';
}

/** Explains an overflow that compaction could not resolve, and keeps the server's words. */
export function overflowFailure(failure: ModelFailure, language = 'en'): ModelFailure {
  const { kind, reason: words, source } = failure;
  return new ModelFailure(kind, translate(language, 'ownServer.overflow', { words }), { source });
}

/** Returns the failure for an answer that the model could not finish. */
export function cutAnswerFailure(isWindowFull: boolean): ModelFailure {
  const limit = isWindowFull ? 'filled its context window' : 'kept reaching its output limit';
  return new ModelFailure(
    isWindowFull ? 'context-window-exceeded' : 'runtime-limit',
    `The answer is incomplete because the model ${limit}.`,
  );
}

export function failedCallsFailure(): ModelFailure {
  return new ModelFailure('runtime-limit', 'The model kept making tool calls that failed.');
}

export function repeatedLooksFailure(): ModelFailure {
  return new ModelFailure('runtime-limit', 'The model kept looking at the same files.');
}

/** Returns the failure for an answer that does not follow the format. Another format may work with the same server. */
export function unreadableAnswerFailure(words: string): ModelFailure {
  const start = words.split('\n', 1).join().slice(0, 200);
  const source = { type: unreadableAnswer };
  return new ModelFailure('server-error', `The server's answer could not be read: ${start}`, {
    source,
  });
}

/** Returns the failure for an answer that ends for a tool call which the server has not sent. */
export function missingCallFailure(): ModelFailure {
  const reason = 'The model wanted to use a tool, but the server did not send the call';
  return new ModelFailure('server-error', reason);
}

export function failureOfResponse(
  status: number,
  body: string,
  headers = new Headers(),
): ModelFailure {
  const fields = fieldsOf(parseJson(body));
  const error = fieldsOf(fields.error);
  const reason = readErrorMessage(body);
  const requestId = fields.request_id ?? headers.get('request-id') ?? headers.get('x-request-id');
  return new ModelFailure(kindOf(status, reason, error), reason || `HTTP ${status}`, {
    retryAfter: readRetryAfter(headers.get('retry-after')),
    source: {
      http_status: status,
      ...sourceOfError(error),
      ...(typeof requestId === 'string' && requestId && { request_id: requestId }),
    },
  });
}

/** Returns the failure that an error inside a stream reports, in any of the formats. */
export function failureOfStreamError(reported: unknown): ModelFailure {
  const error = fieldsOf(reported);
  const { type, code } = error;
  const reason = readErrorMessage(JSON.stringify(reported) ?? '') || 'The server reported an error';
  const isStatus = typeof code === 'number' && code >= 400 && code < 600;
  const status =
    statusByType[String(type)] ?? (isStatus ? code : statusByType[String(code)]) ?? 500;
  return new ModelFailure(kindOf(status, reason, error), reason, { source: sourceOfError(error) });
}

function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** Keeps a numeric code, with which gateways report reasons of their own, such as an account without credits. */
function sourceOfError({ type, code }: Record<string, unknown>): SdkFailureSource {
  return {
    ...(typeof type === 'string' && { type }),
    ...(Number.isSafeInteger(code) && { code: code as number }),
  };
}

function kindOf(
  status: number,
  reason: string,
  { code }: Record<string, unknown>,
): ModelFailureKind {
  const words = typeof code === 'string' ? `${reason} ${code}` : reason;
  if ([400, 429].includes(status) && creditExhausted.test(words)) return 'credit-exhausted';
  // Some small servers use status 500 for a request that they cannot accept.
  if ([400, 422, 500].includes(status)) {
    if (isContextOverflow(words)) return 'context-window-exceeded';
    if (rejectsImages(words)) return 'unsupported-media';
  }
  return kindsByStatus[status] ?? (status >= 500 ? 'server-error' : 'invalid-request');
}

/** Converts a Retry-After header, which holds seconds or a date, to milliseconds from now. */
function readRetryAfter(header: string | null): number | undefined {
  if (!header) return undefined;
  const seconds = Number(header);
  const wait = Number.isFinite(seconds) ? seconds * 1000 : Date.parse(header) - Date.now();
  return Number.isFinite(wait) ? Math.max(0, wait) : undefined;
}
