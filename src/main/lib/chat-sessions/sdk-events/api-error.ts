import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { redactSecrets } from '#main/lib/network/log-redaction.ts';
import type { ApiErrorAction, FailureKind } from '#shared/messages/api-error.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';

const log = createCategoryLogger('AgentError');

export interface TurnFailure {
  kind: FailureKind;
  /** What the server said, or the system. */
  message: string;
  /** Says more than the kind. */
  code?: number;
}

const unknownCode = 10000;
const codesByKind: Record<FailureKind, number> = {
  'authentication-required': 105,
  'setup-required': 428,
  'folder-missing': 10404,
  'permission-denied': 403,
  'credit-exhausted': 402,
  'rate-limited': 429,
  'invalid-request': 400,
  'model-not-found': 404,
  'model-unavailable': 10605,
  'server-overloaded': 10605,
  'context-window-exceeded': 80411,
  'content-policy': 406,
  'unsupported-media': 415,
  'server-error': 10500,
  timeout: 10408,
  network: 10409,
  unknown: unknownCode,
};

type Action = ApiErrorAction['type'];

/** What helps, the best first. Trying again does in all other cases. */
const actionsByCode: Partial<Record<number, [Action, Action?]>> = {
  105: ['relogin'],
  // The next turn begins with a new session, which knows only the words of the conversation.
  400: ['retry', 'new-chat'],
  80411: ['retry', 'new-chat'],
  403: ['none'],
  404: ['switch-model'],
  406: ['new-chat'],
  415: ['new-chat'],
  10409: ['open-network-diagnostics', 'retry'],
  10413: ['new-chat'],
};

/** The failure of a turn as the user reads it, and the log. */
export function toApiError({ kind, message, code }: TurnFailure): SessionEventOf<'api-error'> {
  const errorCode = code ?? codesByKind[kind];
  const errorMessage = redactSecrets(message).trim().slice(0, 2048);
  log.warn('A turn failed', { kind, errorCode, reason: errorMessage });
  const [primary, secondary] = actionsByCode[errorCode] ?? ['retry'];
  return {
    type: 'api-error',
    errorCode,
    errorKey: errorCode === unknownCode ? 'unknown' : String(errorCode),
    errorMessage,
    failureKind: kind,
    primaryAction: { type: primary },
    ...(secondary && { secondaryAction: { type: secondary } }),
  };
}
