import {
  CONTENT_INSPECTION_ERROR_CODE,
  DEFAULT_AGENT_ERROR_CODE,
  ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY,
  ENTERPRISE_MONTHLY_LIMIT_ERROR_KEY,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE,
  MODEL_PROVIDER_FAILED_ERROR_CODE,
  PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY,
  PERSONAL_MONTHLY_LIMIT_ERROR_KEY,
  SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY,
  SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY,
  UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY,
  UNKNOWN_MONTHLY_LIMIT_ERROR_KEY,
} from '#shared/messages/agent-error-codes.ts';
import type { ApiErrorAction } from '#shared/messages/api-error.ts';
import type { EngineFailureKind } from '#shared/messages/engine-failure.ts';

type Action = ApiErrorAction['type'];

/** What the user is offered after a failure, and under which texts. */
export interface ApiErrorPolicy {
  errorKey: string;
  action: Action;
}

const codesByKind: Partial<Record<EngineFailureKind, number>> = {
  'authentication-required': 105,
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
  'dependency-unavailable': 424,
  'server-error': 10500,
  timeout: 10408,
  network: 10409,
};

export function resolveAgentErrorCodeByKind(kind: EngineFailureKind): number {
  return codesByKind[kind] ?? DEFAULT_AGENT_ERROR_CODE;
}

const codesByAction: Partial<Record<Action, number[]>> = {
  relogin: [105],
  'open-billing': [110, 116, 118, 48713],
  'open-usage': [117, 122],
  'new-chat': [
    400,
    406,
    415,
    422,
    80411,
    80412,
    80413,
    80414,
    CONTENT_INSPECTION_ERROR_CODE,
    IMAGE_CONTENT_INSPECTION_ERROR_CODE,
    IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  ],
  'switch-model': [MODEL_PROVIDER_FAILED_ERROR_CODE],
  none: [403, 404, 90000, 47902, 47903, 47904, IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE],
  'open-network-diagnostics': [10409],
  'check-app-update': [99401],
  'open-connectors': [99402],
};

const actionsByCode = new Map(
  Object.entries(codesByAction).flatMap(([action, codes]) =>
    codes.map((code) => [code, action as Action] as const),
  ),
);

const overflowKeys = [
  SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY,
  SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY,
];

export function policyForErrorCode(code: number, errorKey: string): ApiErrorPolicy {
  if (code === DEFAULT_AGENT_ERROR_CODE) return { errorKey: 'unknown', action: 'retry' };
  if (code === 402) return { errorKey, action: creditRecoveryAction(errorKey) };
  // Nothing can make this history smaller; only a model that reads more helps.
  if (overflowKeys.includes(errorKey)) return { errorKey, action: 'switch-model' };
  return { errorKey, action: actionsByCode.get(code) ?? 'retry' };
}

/** Members of an organisation cannot buy credits; they can see who used them. */
function creditRecoveryAction(errorKey: string): Action {
  return errorKey === PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY ? 'open-billing' : 'open-usage';
}

/** Tells credits that are gone from a limit that the next billing cycle lifts. */
export function refineQuotaPolicy(
  reason: string | undefined,
  errorKey: string,
  policy: ApiErrorPolicy,
): ApiErrorPolicy {
  const isCycle = reason === 'billing-cycle-quota-exhausted';
  if (!isCycle && reason !== 'account-quota-exhausted') return policy;
  switch (errorKey) {
    case '110':
    case '116':
    case '118':
      return { errorKey, action: 'open-billing' };
    case '117':
    case '119':
    case '122':
      return { errorKey, action: 'none' };
    case PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY:
      return {
        errorKey: isCycle ? PERSONAL_MONTHLY_LIMIT_ERROR_KEY : errorKey,
        action: 'open-billing',
      };
    case ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY:
      return isCycle
        ? { errorKey: ENTERPRISE_MONTHLY_LIMIT_ERROR_KEY, action: 'none' }
        : { errorKey, action: creditRecoveryAction(errorKey) };
    default:
      return {
        errorKey: isCycle ? UNKNOWN_MONTHLY_LIMIT_ERROR_KEY : UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY,
        action: 'none',
      };
  }
}
