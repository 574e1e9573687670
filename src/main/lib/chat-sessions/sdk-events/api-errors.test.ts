import { expect, test } from 'vitest';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import type { FailureKind } from '#shared/messages/api-error.ts';
import { toApiError } from './api-error.ts';
import { readFailedResult } from './result-error.ts';

test.each<[FailureKind, string, string[]]>([
  ['authentication-required', 'Please sign in again', ['relogin']],
  ['credit-exhausted', 'Your credits are used up', ['retry']],
  ['rate-limited', 'Too many requests', ['retry']],
  ['context-window-exceeded', 'This chat has become too long', ['retry', 'new-chat']],
  ['model-not-found', 'This model is not available', ['switch-model']],
  ['network', 'No connection to the model', ['open-network-diagnostics', 'retry']],
  ['permission-denied', 'You have no access to this', []],
  ['unknown', 'Something went wrong', ['retry']],
])('the failure %s says what happened and what helps', (kind, title, actions) => {
  const texts = describeApiError('en', toApiError({ kind, message: '' }));
  expect(texts.title).toBe(title);
  expect(texts.buttons.map(({ action }) => action)).toEqual(actions);
});

test('the words of the server are told without what they must not tell', () => {
  const message = 'The token=abcdefghijklmnop was refused.';
  const error = toApiError({ kind: 'server-error', message });
  expect(error.errorMessage).not.toContain('abcdefghijklmnop');
  expect(describeApiError('zh-CN', error)).toMatchObject({
    title: '服务出现问题',
    detail: expect.stringMatching(/^The token=.* was refused\.$/),
    buttons: [{ action: 'retry', label: '重试' }],
  });
});

test.each([
  ['The image is too large', 10413],
  ['The file is too large', undefined],
  ['图片尺寸过大', 10413],
  ['data_inspection_failed', 406],
  ['No idea', undefined],
])('a request refused with "%s" has the code %s', (reason, code) => {
  const result = { type: 'result', subtype: 'error', is_error: true } as const;
  const failure = { ...result, duration_ms: 1, num_turns: 1, errors: [reason] };
  expect(readFailedResult({ ...failure, terminal_reason: 'invalid-request' }).code).toBe(code);
  expect(readFailedResult({ ...failure, terminal_reason: 'server-error' }).code).toBeUndefined();
});
