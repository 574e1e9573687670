import { expect, it } from 'vitest';
import { classifySkillCreationTaskFailure, extractTrackingErrorCodes } from './failure-classes.ts';

const cyclic: { code: string; cause?: unknown } = { code: 'ODD' };
cyclic.cause = { code: 'ECONNRESET', cause: cyclic };

it.each([
  [{ code: 'ODD', cause: { code: 'ENOSPC' } }, { code: 'ENOSPC' }],
  [{ errors: [{ error_code: 'ETIMEDOUT' }] }, { code: 'ETIMEDOUT', transportCode: 'ETIMEDOUT' }],
  [cyclic, { code: 'ODD', transportCode: 'ECONNRESET' }],
  [{ code: 'a sentence with the user’s words' }, {}],
  ['text', {}],
])('finds the codes in %o', (error, codes) => {
  expect(extractTrackingErrorCodes(error)).toEqual(codes);
});

const auth = { errorKey: 'x', failureKind: 'authentication-required' } as const;
const policy = { errorKey: 'x', failureKind: 'content-policy' } as const;

it.each([
  ['a full disk', { error: { code: 'ENOSPC' }, terminalFailure: auth }, 'chain', 'ENOSPC'],
  ['a broken connection', { error: { code: 'ECONNRESET' } }, 'chain', 'ECONNRESET'],
  ['a signed-out account', { terminalFailure: auth }, 'business', 'SKILL_CREATE_TASK_FAILED'],
  ['refused content', { terminalFailure: policy }, 'business', 'SKILL_CREATE_TASK_FAILED'],
  ['anything else', {}, 'unknown', 'SKILL_CREATE_TASK_FAILED'],
])('classifies %s', (_case, failure, failureClass, code) => {
  expect(classifySkillCreationTaskFailure({ errorType: 'unknown', ...failure })).toEqual({
    failure_class: failureClass,
    stage: 'task_execution',
    error_code: code,
  });
});
