import { expect, it } from 'vitest';
import { projectStandardUserFacts } from './standard-user-facts.ts';
import {
  pickAuthTallyoDiagnostics,
  pickTerminalFailureTallyoFields,
  toUsageTrackingFields,
} from './tracking-fields.ts';
import { getTrackingUserAttributes } from './tracking-user.ts';

it('drops token counts that cannot be true', () => {
  const usage = { inputTokens: -1, outputTokens: 0, cacheReadInputTokens: Infinity };
  expect(toUsageTrackingFields(usage)).toEqual({ output_tokens: 0 });
});

it('identifies only a user who has an id', () => {
  expect(getTrackingUserAttributes({ id: ' ', name: 'Alex' })).toEqual({});
  expect(getTrackingUserAttributes({ id: '7', name: '', email: 'a@b.test' })).toEqual({
    user_id: '7',
    account_uid: '7',
    user_email: 'a@b.test',
    user_name: 'a@b.test',
  });
});

it('lets no free text of a failed sign-in through', () => {
  const allowed = { operation: 'refresh', http_status: 401, server_error_code: 'invalid_grant' };
  const text = { server_failure_reason: 'Alex may not sign in', request_id: 'alex', other: 1 };
  expect(pickAuthTallyoDiagnostics({ ...allowed, ...text })).toEqual(allowed);
  expect(pickAuthTallyoDiagnostics({ http_status: 404.5, server_error_code: '4xx' })).toEqual({});
});

it('filters the fields of a failed task like trace attributes', () => {
  const allowed = { failure_kind: 'network', http_status: 502, error_missing_fields: 'a,b' };
  expect(pickTerminalFailureTallyoFields({ ...allowed, failure_reason: 'token=abc' })).toEqual(
    allowed,
  );
  expect(
    pickTerminalFailureTallyoFields({ failure_kind: 'odd', error_code: 'x'.repeat(513) }),
  ).toEqual({});
});

it('tells the audit only the listed facts of an event, and prefers its own fields', () => {
  const eventFields = {
    open: { choices: { a: [1, 2] }, booleans: ['b'], counts: { c: [0, 5], d: [0, 5] } },
  } as const;
  const data = { c: 5, d: 6, text: 'Alex', extensions: { a: 1, b: 'yes' } };
  const event = { event_type: 'open', data, a: 2 };
  expect(projectStandardUserFacts(event, { eventFields })).toEqual({ a: 2, c: 5 });
  const half = { ...event, a: '2', b: true, c: 0.5 };
  expect(projectStandardUserFacts(half, { eventFields })).toEqual({ b: true });
  expect(projectStandardUserFacts({ event_type: 'toString' }, { eventFields })).toEqual({});
});
