import { TRPCClientError } from '@trpc/client';
import { expect, it } from 'vitest';
import { readFailureCode } from './error-classifiers.ts';

it.each([
  ['SESSION_BUSY', undefined, 'SESSION_BUSY'],
  ['Project was not found', 'PROJECT_NOT_FOUND', 'PROJECT_NOT_FOUND'],
  ['DRAFT_INACTIVE', 'Session draft is no longer editable', 'DRAFT_INACTIVE'],
  ['Something broke', undefined, undefined],
])('finds the code of %j with the reason %j', (message, reason, code) => {
  const error = { message, code: -32603, data: { details: { reason } } };
  expect(readFailureCode(TRPCClientError.from({ error }))).toBe(code);
});
