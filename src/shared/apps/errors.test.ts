import { expect, it } from 'vitest';
import { CodedError } from '../errors.ts';
import { NuvikWorkError } from '../nuvikwork-error.ts';
import {
  AgentCapabilityError,
  AppRuntimeError,
  readExactRecord,
  serializeAppRuntimeError,
  toFailureEnvelope,
  toHostRuntimeError,
} from './errors.ts';

it('tells application code why a capability failed', () => {
  const convert = (code: AgentCapabilityError['code']) =>
    serializeAppRuntimeError(toHostRuntimeError(new AgentCapabilityError(code, 'The reason')));
  expect(convert('PERMISSION_DENIED')).toEqual({
    code: 'ROUTE_FORBIDDEN',
    message: 'PERMISSION_DENIED',
    retryable: false,
  });
  expect(convert('INVALID_REQUEST')).toEqual({
    code: 'HANDLER_FAILED',
    message: 'INVALID_REQUEST',
    retryable: false,
    details: { capabilityError: { code: 'INVALID_REQUEST' } },
  });
  const details = { oldestAvailableSequenceNumber: 3, latestSequenceNumber: 5 };
  const expired = new AgentCapabilityError('EVENT_CURSOR_EXPIRED', 'The reason', { details });
  expect(toHostRuntimeError(expired).details).toEqual({
    capabilityError: { code: 'EVENT_CURSOR_EXPIRED', details },
  });
});

it('answers any failure with a code of the host', () => {
  const stale = new CodedError('IDENTITY_SCOPE_STALE', { details: { kind: 'k', reason: 'r' } });
  const cases: [unknown, object][] = [
    [
      new AgentCapabilityError('SESSION_BUSY', 'A turn is running', { param: 'id' }),
      { code: 'SESSION_BUSY', message: 'A turn is running' },
    ],
    [stale, { code: 'IDENTITY_SCOPE_STALE', message: 'IDENTITY_SCOPE_STALE' }],
    [
      new AppRuntimeError('WORKER_EXITED', 'Gone', { retryable: true, details: { exit: 9 } }),
      { code: 'WORKER_EXITED', message: 'Gone', retryable: true, details: { exit: 9 } },
    ],
    [
      new NuvikWorkError('SKILL_ALREADY_EXISTS', 'Taken'),
      {
        code: 'HANDLER_FAILED',
        message: 'Taken',
        retryable: false,
        details: { appError: { code: 'SKILL_ALREADY_EXISTS' } },
      },
    ],
    [
      new DOMException('Stopped', 'AbortError'),
      { code: 'INVOCATION_CANCELLED', message: 'Stopped', retryable: false },
    ],
    [
      Object.assign(new Error('No file'), { code: 'ENOENT' }),
      { code: 'HANDLER_FAILED', message: 'No file', retryable: false },
    ],
    [
      Object.assign(new Error("ENOENT: no such file, open '/home/ada/a'"), {
        code: 'ENOENT',
        syscall: 'open',
      }),
      { code: 'HANDLER_FAILED', message: 'ENOENT', retryable: false },
    ],
    ['text', { code: 'HANDLER_FAILED', message: 'text', retryable: false }],
  ];
  for (const [thrown, error] of cases) {
    expect(toFailureEnvelope(thrown)).toEqual({ ok: false, error });
  }
  expect(toFailureEnvelope(stale, true).error).toMatchObject({ details: { reason: 'r' } });
});

it('reads only records with exactly the expected stored values', () => {
  const inherited = Object.assign(Object.create({ extra: 1 }) as object, { b: 2, a: 1 });
  const copy = readExactRecord(inherited, ['a', 'b']);
  expect({ ...copy }).toEqual({ a: 1, b: 2 });
  expect(copy && 'extra' in copy).toBe(false);
  class Pair {
    a = 1;
    b = 2;
  }
  const refused = [
    null,
    [1, 2],
    new Pair(),
    { a: 1 },
    { a: 1, b: 2, c: 3 },
    { a: 1, b: 2, [Symbol('c')]: 3 },
    Object.defineProperty({ a: 1 }, 'b', { value: 2 }),
    {
      a: 1,
      get b() {
        return 2;
      },
    },
  ];
  for (const value of refused) expect(readExactRecord(value, ['a', 'b'])).toBeUndefined();
});
