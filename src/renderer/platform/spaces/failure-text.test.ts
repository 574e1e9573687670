import { expect, it } from 'vitest';
import { DriveApiError } from '#shared/spaces/errors.ts';
import { spaceFailureText } from './failure-text.ts';

it.each([
  ['an upload without a network', { code: 'API_UNREACHABLE' }, /^The service is not responding/],
  ['a request without a network', new TypeError('fetch failed'), /^The service is not responding/],
  ['a folder that was deleted', new DriveApiError(404, 'not_found'), /no longer/],
])('explains the failure of %s', (_, failure, text) => {
  expect(spaceFailureText(failure)).toMatch(text);
});
