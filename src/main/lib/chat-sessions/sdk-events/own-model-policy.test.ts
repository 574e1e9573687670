import { expect, test } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import type { SdkFailureSource, SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import { projectFailedResult } from './result-error.ts';

test.each<[string, SdkFailureSource, string]>([
  ['setup-required', { http_status: 401 }, 'refused the API key'],
  ['setup-required', { http_status: 404 }, 'address, name or format is wrong'],
  ['credit-exhausted', { http_status: 402, code: 402 }, 'account is out of credit'],
  ['context-window-exceeded', { http_status: 400 }, 'too long for your model'],
  ['network', { code: 'ECONNREFUSED' }, 'not responding'],
  // From the gateway, this code would mean that the sign-in has expired.
  ['invalid-request', { http_status: 400, code: 105 }, 'reported an error'],
])('explains %s %j of an own server in its words', (kind, source, title) => {
  const result = {
    is_error: true,
    terminal_reason: kind,
    errors: ['The server says no'],
    error_source: { ...source, own_key: true },
  } as SdkResultMessage;
  const texts = describeApiError(createTranslator('en'), projectFailedResult(result, {}));
  expect(texts.title).toContain(title);
  expect(texts.message).toBe('The server says no');
  expect(texts.buttons.map(({ action }) => action)).toContain('open-model-settings');
});
