import { expect, test } from 'vitest';
import { createEngineFailure } from '#main/lib/agent-engines/failures/engine-failure.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import type { EngineFailureKind, EngineFailureSource } from '#shared/messages/engine-failure.ts';
import type { SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import {
  buildFailureFingerprint,
  projectEngineFailureToApiError,
  projectStableClientErrorCodeToApiError,
  projectZezeziziLegacyErrorCodeToApiError,
  readApiErrorFailureSource,
  safeInitializationNetworkDiagnostics,
  toRemoteApiErrorDescriptor,
} from './api-error-projection.ts';
import { resolveZezeziziImageInputFailure } from './image-input-failure.ts';
import { getFallbackResultErrorCode, projectFailedResult } from './result-error.ts';

const observation = { phase: 'turn', protocol: 'zezezizi-sdk' } as const;
const decoderId = 'test';

test.each<[EngineFailureKind, string, string[]]>([
  ['authentication-required', 'Please sign in again', ['relogin']],
  ['credit-exhausted', 'You’re out of credits', ['open-usage', 'retry']],
  ['rate-limited', 'Too many requests', ['retry']],
  ['context-window-exceeded', 'This conversation is too long', ['retry', 'new-chat']],
  ['model-not-found', 'This model is not available', ['switch-model']],
  ['network', 'Can’t connect to the model', ['open-network-diagnostics', 'retry']],
  ['permission-denied', 'Access denied', []],
  ['process-exited', 'The agent program stopped unexpectedly', ['retry']],
  ['runtime-limit', 'The model did not come to an end', ['retry', 'switch-model']],
  ['protocol-error', 'Something went wrong', ['retry']],
])('the failure %s says what happened and what helps', (kind, title, actions) => {
  const failure = createEngineFailure({ observation, decoderId, kind });
  const texts = describeApiError(createTranslator('en'), projectEngineFailureToApiError(failure));
  expect(texts.title).toBe(title);
  expect(texts.buttons.map(({ action }) => action)).toEqual(actions);
});

test.each([
  [429, undefined, '429', 'retry', 'keep'],
  [402, 'credit-personal', 'credit-personal', 'open-billing', 'keep'],
  [402, 'credit-enterprise', 'credit-enterprise', 'open-usage', 'keep'],
  [90000, undefined, '90000', 'none', 'keep'],
  [80411, undefined, '80411', 'new-chat', 'new-chat'],
  [99401, undefined, '99401', 'check-app-update', 'keep'],
  [10000, 'anything', 'unknown', 'retry', 'keep'],
])('number %i of the gateway under the key %s', (code, key, errorKey, action, disposition) => {
  const resolveApiErrorKey = (): string | undefined => key;
  expect(projectZezeziziLegacyErrorCodeToApiError(code, '', { resolveApiErrorKey })).toMatchObject({
    errorKey,
    primaryAction: { type: action },
    conversationDisposition: disposition,
    retryable: action === 'retry' || null,
    failureFingerprint: `nuvikwork-client:${code}`,
  });
});

test('a stable code reflects an irreducible history or a blocked recovery', () => {
  const actionOf = (code: number, key?: string, recoveryBlocked = false): string => {
    const options = { resolveApiErrorKey: () => key, recoveryBlocked };
    return projectStableClientErrorCodeToApiError(code, '', options).primaryAction.type;
  };
  expect(actionOf(80411)).toBe('retry');
  expect(actionOf(80411, 'session-context-overflow')).toBe('switch-model');
  expect(actionOf(10412, 'session-history-overflow')).toBe('switch-model');
  expect(actionOf(429, undefined, true)).toBe('none');
});

test.each([
  ['account-quota-exhausted', 'credit-personal', 'credit-personal', 'open-billing'],
  ['billing-cycle-quota-exhausted', 'credit-personal', 'monthly-limit-personal', 'open-billing'],
  ['billing-cycle-quota-exhausted', 'credit-enterprise', 'monthly-limit-enterprise', 'none'],
  ['account-quota-exhausted', '116', '116', 'open-billing'],
  ['account-quota-exhausted', '119', '119', 'none'],
  ['billing-cycle-quota-exhausted', '402', 'monthly-limit', 'none'],
] as const)('%s with the key %s becomes %s', (reason, key, errorKey, action) => {
  const failure = createEngineFailure({ observation, decoderId, kind: 'credit-exhausted', reason });
  const error = projectEngineFailureToApiError(failure, { resolveApiErrorKey: () => key });
  expect(error).toMatchObject({ errorKey, primaryAction: { type: action } });
});

test('a failure tells who reported it and nothing that could be private', () => {
  const source: EngineFailureSource = {
    namespace: 'zezezizi-result',
    type: 'overloaded',
    httpStatus: 529,
    requestId: 'r1',
  };
  const kind = 'server-error';
  const safeMessage = 'The token=abcdefghijklmnop was refused.';
  const plain = projectEngineFailureToApiError(
    createEngineFailure({ observation, decoderId, kind, source, safeMessage }),
  );
  expect(plain).toMatchObject({
    requestId: 'r1',
    failureFingerprint: 'server-error:none:zezezizi-result:overloaded:529',
  });
  expect(plain.errorMessage).not.toContain('abcdefghijklmnop');
  expect(plain).not.toHaveProperty('failureSource');

  const broken: EngineFailureSource = { ...source, code: 'a b', networkPhase: 'response_headers' };
  const error = projectEngineFailureToApiError(
    createEngineFailure({ observation, decoderId, kind, source: broken }),
  );
  const { type: _type, requestId: _id, ...told } = { ...broken, code: undefined };
  expect(error.failureSource).toEqual(told);
  expect(buildFailureFingerprint({ kind, source: broken })).toBe(
    'server-error:none:zezezizi-result:a b:529:a b:response_headers',
  );
  expect(toRemoteApiErrorDescriptor(error)).toMatchObject({ requestIdAvailable: true });
  expect(toRemoteApiErrorDescriptor(error)).not.toHaveProperty('errorMessage');
  expect(readApiErrorFailureSource({ namespace: 'a b', httpStatus: 500 })).toBeUndefined();
  expect(readApiErrorFailureSource({ namespace: 'a', httpStatus: 600 })).toEqual({
    namespace: 'a',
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
  expect(getFallbackResultErrorCode({ is_error: true }, ['', text])).toBe(code);
  expect(getFallbackResultErrorCode({ is_error: false }, [text])).toBeUndefined();
});

test('a failed result is judged by its number, then its kind, then its words', () => {
  const codeOf = (fields: Partial<SdkResultMessage>): number =>
    projectFailedResult(
      { type: 'result', subtype: 'error', is_error: true, duration_ms: 1, num_turns: 1, ...fields },
      {},
    ).errorCode;
  const errors = ['The image is too large'];
  expect(codeOf({ errors, terminal_reason: 'invalid-request' })).toBe(10413);
  expect(codeOf({ errors, terminal_reason: 'server-error' })).toBe(10500);
  expect(codeOf({ errors, terminal_reason: 'invalid-request', error_source: { code: 116 } })).toBe(
    116,
  );
  const engine_failure = createEngineFailure({ observation, decoderId, kind: 'network' });
  expect(codeOf({ errors, engine_failure })).toBe(10409);
  expect(codeOf({ errors: ['Connect first.'], terminal_reason: 'setup-required' })).toBe(428);
});

test('logs the phase of a network failure without its text', () => {
  const summary = { phase: 'dns', transportCode: 'secret', requestCommitted: false };
  const told = (initializationAttempts: number): object =>
    safeInitializationNetworkDiagnostics(10411, { summary, initializationAttempts });
  expect(told(64)).toEqual({
    failureOrigin: 'zezezizi-initialization',
    networkPhase: 'dns',
    routeKind: 'unknown',
    requestCommitted: false,
    initializationAttempts: 64,
  });
  expect(told(65)).not.toHaveProperty('initializationAttempts');
  expect(safeInitializationNetworkDiagnostics(10409, { summary })).toEqual({});
});

test.each([
  [{ code: 'SDK_INPUT_TOO_LARGE' }, 10414],
  [
    { name: 'FrameTooLargeError', message: 'SDK Worker input exceeded the 9-byte frame limit' },
    10414,
  ],
  [{ name: 'FrameTooLargeError', message: 'SDK Worker output exceeded the 9-byte frame limit' }],
  [{ code: 'SDK_INPUT_TOO_LARGE', direction: 'output' }],
])('%o is the fault of the images, if there are any', (error, code?: number) => {
  const codeWith = (hasCurrentImages: boolean): number | undefined =>
    resolveZezeziziImageInputFailure(error, { hasCurrentImages })?.errorCode;
  expect(codeWith(true)).toBe(code);
  expect(codeWith(false)).toBeUndefined();
});
