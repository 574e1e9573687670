import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { type ModelErrorBody, modelErrorSchema } from '#shared/model-api/messages.ts';
import type { SdkFailureSource } from '#shared/model-api/sdk-messages.ts';

export type ModelFailureKind =
  | 'authentication-required'
  /** The gateway says in words for the user what is still to be done. */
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
  /** Whoever runs the model for the gateway has failed. */
  | 'dependency-unavailable'
  | 'server-error'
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

/** An error inside a running stream has no status of its own. */
const statusByType: Record<string, number> = {
  authentication_error: 401,
  billing_error: 402,
  permission_error: 403,
  not_found_error: 404,
  request_too_large: 413,
  rate_limit_error: 429,
  overloaded_error: 529,
  timeout_error: 408,
  invalid_request_error: 400,
};

const passingKinds = new Set<ModelFailureKind>([
  'rate-limited',
  'server-overloaded',
  'dependency-unavailable',
  'server-error',
  'timeout',
  'network',
]);

const contextExceeded = /prompt is too long|context (window|length|limit|size)|too many tokens/i;

interface ModelFailureOptions {
  cause?: unknown;
  retryAfter?: number;
  source?: SdkFailureSource;
}

/** Why the model gave no answer. */
export class ModelFailure extends CodedError {
  readonly kind: ModelFailureKind;
  /** What the server said, or the network. */
  readonly reason: string;
  /** How long the server wants to be left alone. */
  readonly retryAfter: number | undefined;
  /** Who said it, and with which codes. */
  readonly source: SdkFailureSource;

  constructor(kind: ModelFailureKind, reason: string, options: ModelFailureOptions = {}) {
    super('MODEL_REQUEST_FAILED', { details: { kind, reason }, cause: options.cause });
    this.kind = kind;
    this.reason = reason;
    this.retryAfter = options.retryAfter;
    this.source = options.source ?? {};
  }

  /** Whether the same request may succeed a little later. */
  get isTransient(): boolean {
    return passingKinds.has(this.kind);
  }
}

/** What went wrong, in the words of whoever knows best. */
export function failureReason(error: unknown): string {
  return error instanceof ModelFailure ? error.reason : errorMessage(error);
}

export function failureOfResponse(
  status: number,
  body: string,
  headers = new Headers(),
): ModelFailure {
  const { data } = modelErrorSchema.safeParse(parseJson(body));
  // Servers on the way answer with a whole page, which says nothing to anybody.
  const text = body.trimStart().startsWith('<') ? '' : body.trim().slice(0, 500);
  const reason = data?.error.message ?? text;
  const requestId = data?.request_id ?? headers.get('request-id');
  return new ModelFailure(kindOf(status, reason), reason || `HTTP ${status}`, {
    retryAfter: readRetryAfter(headers.get('retry-after')),
    source: {
      http_status: status,
      ...(data && sourceOfError(data.error)),
      ...(requestId && { request_id: requestId }),
    },
  });
}

export function failureOfStreamError(error: ModelErrorBody['error']): ModelFailure {
  const status = statusByType[error.type] ?? 500;
  const source = sourceOfError(error);
  return new ModelFailure(kindOf(status, error.message), error.message, { source });
}

/** Gateways number what they refuse for reasons of their own, such as an account without credits. */
function sourceOfError({ type, code }: ModelErrorBody['error']): SdkFailureSource {
  return { type, ...(Number.isSafeInteger(code) && { code: code as number }) };
}

function kindOf(status: number, reason: string): ModelFailureKind {
  if (status === 400 && contextExceeded.test(reason)) return 'context-window-exceeded';
  return kindsByStatus[status] ?? (status >= 500 ? 'server-error' : 'invalid-request');
}

/** Seconds or a date, as HTTP has it; in milliseconds from now. */
function readRetryAfter(header: string | null): number | undefined {
  if (!header) return undefined;
  const seconds = Number(header);
  const wait = Number.isFinite(seconds) ? seconds * 1000 : Date.parse(header) - Date.now();
  return Number.isFinite(wait) ? Math.max(0, wait) : undefined;
}
