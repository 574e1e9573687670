import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { modelErrorSchema } from '#shared/model-api/messages.ts';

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
  424: 'server-overloaded',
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
  'server-error',
  'timeout',
  'network',
]);

const contextExceeded = /prompt is too long|context (window|length|limit|size)|too many tokens/i;

/** Why the model gave no answer. */
export class ModelFailure extends CodedError {
  readonly kind: ModelFailureKind;
  /** What the server said, or the network. */
  readonly reason: string;
  /** How long the server wants to be left alone. */
  readonly retryAfter: number | undefined;

  constructor(
    kind: ModelFailureKind,
    reason: string,
    options: { cause?: unknown; retryAfter?: number } = {},
  ) {
    super('MODEL_REQUEST_FAILED', { details: { kind, reason }, cause: options.cause });
    this.kind = kind;
    this.reason = reason;
    this.retryAfter = options.retryAfter;
  }

  /** Whether the same request may succeed a little later. */
  get isPassing(): boolean {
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
  retryAfterHeader: string | null,
): ModelFailure {
  const parsed = modelErrorSchema.safeParse(parseJson(body));
  // Servers on the way answer with a whole page, which says nothing to anybody.
  const text = body.trimStart().startsWith('<') ? '' : body.trim().slice(0, 500);
  const reason = parsed.data?.error.message ?? text;
  return new ModelFailure(kindOf(status, reason), reason || `HTTP ${status}`, {
    retryAfter: readRetryAfter(retryAfterHeader),
  });
}

export function failureOfStreamError(error: { type: string; message: string }): ModelFailure {
  return new ModelFailure(kindOf(statusByType[error.type] ?? 500, error.message), error.message);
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
