import { expect, test } from 'vitest';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import {
  projectEngineFailureToApiError,
  projectErrorCodeToApiError,
} from './api-error-projection.ts';
import { getFallbackResultErrorCode } from './result-error.ts';

function failure(fields: Partial<EngineFailure>): EngineFailure {
  return {
    classificationStatus: 'classified',
    schemaVersion: 1,
    kind: 'server-error',
    phase: 'turn',
    safeMessage: 'No',
    retryDisposition: 'unknown',
    diagnostics: { decoderId: 'test', protocol: 'host' },
    ...fields,
  };
}

test.each([
  [429, undefined, '429', 'retry', 'keep', 'Too many requests'],
  [402, undefined, '402', 'open-usage', 'keep', 'Your credits are used up'],
  [402, 'credit-personal', 'credit-personal', 'open-billing', 'keep', 'Your credits are used up'],
  [90000, undefined, '90000', 'none', 'keep', 'Something went wrong'],
  [80411, undefined, '80411', 'new-chat', 'new-chat', 'This chat has become too long'],
  [
    80411,
    'session-context-overflow',
    'session-context-overflow',
    'switch-model',
    'keep',
    'This model cannot read so much',
  ],
  [10000, 'anything', 'unknown', 'retry', 'keep', 'Something went wrong'],
])('error code %i with key %s', (code, key, errorKey, action, disposition, title) => {
  const error = projectErrorCodeToApiError(code, '', { resolveApiErrorKey: () => key });
  expect(error).toMatchObject({
    errorKey,
    primaryAction: { type: action },
    conversationDisposition: disposition,
    retryable: action === 'retry' || null,
  });
  expect(describeApiError('en', error).title).toBe(title);
  const blocked = projectErrorCodeToApiError(code, '', { recoveryBlocked: true });
  expect(blocked.primaryAction.type).toBe('none');
});

test('a lost connection can be looked into, or tried again', () => {
  const { buttons } = describeApiError('zh-CN', projectErrorCodeToApiError(10409, ''));
  expect(buttons).toEqual([
    { action: 'open-network-diagnostics', label: '检查网络' },
    { action: 'retry', label: '重试' },
  ]);
});

test('an engine failure tells what it knows and nothing that could be private', () => {
  const source = {
    namespace: 'zezezizi-result',
    type: 'overloaded',
    code: 'a secret text',
    httpStatus: 529,
    requestId: 'r1',
    networkPhase: 'response_headers' as const,
  };
  expect(projectEngineFailureToApiError(failure({ source }))).toMatchObject({
    errorCode: 10500,
    requestId: 'r1',
    failureSource: {
      namespace: 'zezezizi-result',
      httpStatus: 529,
      networkPhase: 'response_headers',
    },
  });
  const quota = failure({ kind: 'credit-exhausted', reason: 'billing-cycle-quota-exhausted' });
  const resolveApiErrorKey = (): string => 'credit-enterprise';
  expect(projectEngineFailureToApiError(quota, { resolveApiErrorKey })).toMatchObject({
    errorKey: 'monthly-limit-enterprise',
    primaryAction: { type: 'none' },
    failureFingerprint: 'credit-exhausted:billing-cycle-quota-exhausted:none:none:none',
  });
});

test.each([
  ['The image is too large', 10413],
  ['The file is too large', undefined],
  ['{"error":{"message":"\\u56fe\\u7247\\u5c3a\\u5bf8"}}', 10413],
  ['image_inspection_failed', 10407],
  ['data_inspection_failed', 10406],
  [
    'Failed Dependency: {"type":"provider_error","message":"all models failed","code":"failed_dependency"}',
    10424,
  ],
  ['API Error {"error":{"details":[{"http_status":" 429 "}]}}', 429],
  ['API Error: no idea', 10001],
  ['No idea', undefined],
])('the words %s mean error %s', (text, code) => {
  expect(getFallbackResultErrorCode(['', text])).toBe(code);
});
