import {
  CONTENT_INSPECTION_ERROR_CODE,
  DEFAULT_AGENT_ERROR_CODE,
  ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY,
  ENTERPRISE_MONTHLY_LIMIT_ERROR_KEY,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE,
  INITIALIZATION_NETWORK_ERROR_CODE,
  MODEL_PROVIDER_FAILED_ERROR_CODE,
  PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY,
  PERSONAL_MONTHLY_LIMIT_ERROR_KEY,
  SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY,
  SESSION_HISTORY_RECOVERY_ERROR_CODE,
  SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY,
  UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY,
  UNKNOWN_MONTHLY_LIMIT_ERROR_KEY,
} from '#shared/messages/agent-error-codes.ts';
import type { ApiError, ApiErrorAction } from '#shared/messages/api-error.ts';
import type { EngineFailure, EngineFailureKind } from '#shared/messages/engine-failure.ts';

type Action = ApiErrorAction['type'];

/** The actions that the user is offered after a failure. */
export interface ApiErrorPolicy {
  actions: readonly [Action, Action?];
  disposition: ApiError['conversationDisposition'];
  /** Replaces the error's own text key with a more specific one. */
  errorKey?: string;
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

const newChat: ApiErrorPolicy = { actions: ['new-chat'], disposition: 'new-chat' };

function keepWith(...actions: ApiErrorPolicy['actions']): ApiErrorPolicy {
  return { actions, disposition: 'keep' };
}

const legacyPolicies = new Map<number, ApiErrorPolicy>([
  [105, keepWith('relogin')],
  ...[110, 116, 118, 48713].map((code) => [code, keepWith('open-billing')] as const),
  ...[117, 122].map((code) => [code, keepWith('open-usage')] as const),
  ...[400, 406, 415, 422, 80411, 80412, 80413, 80414].map((code) => [code, newChat] as const),
  ...[403, 404, 90000, 47902, 47903, 47904].map((code) => [code, keepWith('none')] as const),
  [10409, keepWith('open-network-diagnostics')],
  [99401, keepWith('check-app-update')],
  [99402, keepWith('open-connectors')],
]);

/** Returns the policy for a numeric error code of the gateway. */
export function policyForZezeziziLegacyCode(code: number, errorKey: string): ApiErrorPolicy {
  if (code === 402) return keepWith(creditRecoveryAction(errorKey), 'retry');
  return legacyPolicies.get(code) ?? keepWith('retry');
}

/** The next turn starts a new engine session, which gets only the text of the conversation. */
const freshSession = keepWith('retry', 'new-chat');

const stablePolicies = new Map<number, ApiErrorPolicy>([
  ...[400, 422, 80411, 80412, 80413, 80414, SESSION_HISTORY_RECOVERY_ERROR_CODE].map(
    (code) => [code, freshSession] as const,
  ),
  [404, keepWith('switch-model')],
  // The same message may succeed once the network is back.
  [10409, keepWith('open-network-diagnostics', 'retry')],
  [INITIALIZATION_NETWORK_ERROR_CODE, keepWith('open-network-diagnostics', 'retry')],
  [MODEL_PROVIDER_FAILED_ERROR_CODE, keepWith('retry', 'switch-model')],
  [IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE, keepWith('none')],
  ...[
    CONTENT_INSPECTION_ERROR_CODE,
    IMAGE_CONTENT_INSPECTION_ERROR_CODE,
    IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  ].map((code) => [code, newChat] as const),
]);

/** Returns the policy for one of this application's own error codes. */
export function policyForStableCode(code: number, errorKey: string): ApiErrorPolicy {
  // This history cannot be reduced any further, so only a model with a larger window helps.
  const isIrreducible =
    (code === 80411 && errorKey === SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY) ||
    (code === SESSION_HISTORY_RECOVERY_ERROR_CODE &&
      errorKey === SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY);
  if (isIrreducible) return keepWith('switch-model');
  return stablePolicies.get(code) ?? policyForZezeziziLegacyCode(code, errorKey);
}

/** Returns the policy for a turn that its engine or the engine's program has ended, and undefined for any other failure. */
export function policyForEngineProgram({
  kind,
  source,
}: EngineFailure): ApiErrorPolicy | undefined {
  if (kind === 'process-exited') return { ...keepWith('retry'), errorKey: 'engine-stopped' };
  if (kind === 'runtime-limit') {
    return { ...keepWith('retry', 'switch-model'), errorKey: 'runtime-limit' };
  }
  if (source?.code !== 'ENGINE_WORKSPACE_UNSAFE') return undefined;
  return { ...keepWith('retry', 'open-model-settings'), errorKey: 'engine-workspace-unsafe' };
}

/** Members of an organisation cannot buy credits, so they are shown the usage instead. */
function creditRecoveryAction(errorKey: string): Action {
  return errorKey === PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY ? 'open-billing' : 'open-usage';
}

/** Distinguishes exhausted credits from a limit that resets with the next billing cycle. */
export function refineQuotaPolicy(
  reason: string | undefined,
  errorKey: string,
  policy: ApiErrorPolicy,
): ApiErrorPolicy {
  const isCycle = reason === 'billing-cycle-quota-exhausted';
  if (!isCycle && reason !== 'account-quota-exhausted') return policy;
  const refined = (key: string, action: Action): ApiErrorPolicy => ({
    ...keepWith(action),
    errorKey: key,
  });
  switch (errorKey) {
    case '110':
    case '116':
    case '118':
      return refined(errorKey, 'open-billing');
    case '117':
    case '119':
    case '122':
      return refined(errorKey, 'none');
    case PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY:
      return refined(isCycle ? PERSONAL_MONTHLY_LIMIT_ERROR_KEY : errorKey, 'open-billing');
    case ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY:
      return isCycle
        ? refined(ENTERPRISE_MONTHLY_LIMIT_ERROR_KEY, 'none')
        : refined(errorKey, creditRecoveryAction(errorKey));
    default:
      return refined(
        isCycle ? UNKNOWN_MONTHLY_LIMIT_ERROR_KEY : UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY,
        'none',
      );
  }
}
