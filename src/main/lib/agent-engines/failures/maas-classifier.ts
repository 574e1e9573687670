import { failureOfResponse } from '#platform/agent-sdk/model/model-failure.ts';
import type {
  EngineFailureKind,
  EngineFailureReason,
  EngineFailureSource,
} from '#shared/messages/engine-failure.ts';

interface FailureRule {
  kind: EngineFailureKind;
  /** Absent if the kind says it all. */
  reason?: EngineFailureReason;
  authoritative?: true;
}

const invalidRequest: FailureRule = { kind: 'invalid-request', reason: 'invalid-request' };
const unavailable: FailureRule = { kind: 'server-error', reason: 'service-unavailable' };

const rulesByType = new Map<string, FailureRule>([
  ['invalid_request_error', invalidRequest],
  ['api_error', unavailable],
  ['server_error', unavailable],
  ['authentication_error', { kind: 'authentication-required' }],
  ['billing_error', { kind: 'credit-exhausted' }],
  ['permission_error', { kind: 'permission-denied' }],
  ['not_found_error', { kind: 'model-not-found' }],
  ['conflict_error', invalidRequest],
  ['request_too_large', { kind: 'context-window-exceeded' }],
  ['rate_limit_error', { kind: 'rate-limited' }],
  ['timeout_error', { kind: 'timeout', reason: 'request-timeout' }],
  ['overloaded_error', { kind: 'server-overloaded' }],
]);
const rulesByCode = new Map<string, FailureRule>([
  ...rulesByType,
  ['failed_dependency', { kind: 'dependency-unavailable' }],
  ['invalid_api_key', { kind: 'authentication-required' }],
  ['insufficient_quota', { kind: 'credit-exhausted', reason: 'account-quota-exhausted' }],
  ['model_not_found', { kind: 'model-not-found' }],
  [
    'context_length_exceeded',
    { kind: 'context-window-exceeded', reason: 'context-length-exceeded' },
  ],
  ['content_filter', { kind: 'content-policy' }],
  ['rate_limit_exceeded', { kind: 'rate-limited' }],
]);
/** These name a whole family of failures, so the HTTP status may know better. */
const broadTokens = new Set(['invalid_request_error', 'api_error', 'server_error']);
/** These say only that a call behind the gateway has failed. */
const wrapperTokens = new Set(['', 'error', 'upstream_error', 'provider_error']);

function normalizeProviderToken(token: string | number = ''): string {
  return String(token)
    .trim()
    .toLowerCase()
    .replaceAll(/[\s.-]+/g, '_');
}

function mapHttpStatusToFailureKind(status: number): FailureRule {
  const { kind } = failureOfResponse(status, '');
  return { kind: kind === 'setup-required' ? 'dependency-unavailable' : kind };
}

/** Classifies the failures of the product's model service. An unknown code is not guessed from its status. */
export const nuvikMaaSFailureClassifier = {
  classify({
    source,
  }: {
    source: Omit<EngineFailureSource, 'namespace'>;
  }): FailureRule | undefined {
    const { httpStatus: status } = source;
    const stated = normalizeProviderToken(source.code);
    const isShortened =
      (stated === 'not_found' && status === 404) || (stated === 'conflict' && status === 409);
    const code = isShortened ? `${stated}_error` : stated;
    const type = normalizeProviderToken(source.type);
    const codeRule = rulesByCode.get(code);
    const typeRule = rulesByType.get(type);
    if (codeRule && !broadTokens.has(code)) {
      return code === 'failed_dependency' ? { ...codeRule, authoritative: true } : codeRule;
    }
    if (typeRule && !broadTokens.has(type)) return typeRule;
    const hasUnknownCode = !codeRule && !wrapperTokens.has(code) && code !== String(status);
    if (hasUnknownCode || (!typeRule && !wrapperTokens.has(type))) return undefined;
    const rule = codeRule ?? typeRule;
    if (status === undefined) return rule;
    const statusRefines =
      rule?.reason === 'invalid-request' ? status >= 400 && status < 500 : status >= 500;
    return !rule || statusRefines ? mapHttpStatusToFailureKind(status) : rule;
  },
};
