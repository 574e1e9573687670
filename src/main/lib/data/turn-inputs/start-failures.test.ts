import { expect, it } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { classifyTurnInputFailure, mainBundleFailureFrames } from './start-failures.ts';

it('tells of a failure only what cannot be the words of the user', () => {
  const unknown = { code: 'unknown', reason: 'unknown', kind: 'unknown' };
  class SecretError extends CodedError {}
  const cases: [unknown, Partial<typeof unknown>][] = [
    [new CodedError('SUB_CHAT_NOT_FOUND'), { code: 'SUB_CHAT_NOT_FOUND', kind: 'CodedError' }],
    [new SecretError('my diary' as never), {}],
    ['database is locked', { reason: 'database_locked' }],
    [new TypeError('my diary'), { kind: 'TypeError' }],
    [{ code: 'my diary' }, {}],
    [undefined, {}],
  ];
  for (const [error, expected] of cases) {
    expect(classifyTurnInputFailure(error)).toEqual({ ...unknown, ...expected });
  }
});

it('reads from a stack where the built application failed, and nothing that a message feigns', () => {
  const frame = 'at start (file:///opt/app/dist/main/chats-AB12.js:10:7)';
  const stack = [
    'TypeError: no',
    '    at /home/ann/diary.js:1:1',
    `    ${frame}`,
    '    at async C:\\app\\dist\\main\\index.js:3:4',
    '    at Object.run [as go] (C:\\app\\dist\\main\\index.js:3:4)',
    '    at /opt/app/dist/main/index.js:0:4',
    ...Array.from({ length: 3 }, () => `    ${frame}`),
  ].join('\n');
  const read = (message: string) =>
    mainBundleFailureFrames(Object.assign(new TypeError(message), { stack }));
  const first = { artifact: 'main', chunk: 'chats-AB12.js', line: 10, column: 7 };
  const second = { artifact: 'main', chunk: 'index.js', line: 3, column: 4 };
  expect(read('no')).toEqual([first, second, first]);
  expect(read('no\n    at /home/ann/diary.js:1:1')).toEqual([first, second, first]);
  expect(read('yes')).toEqual([]);
  expect(mainBundleFailureFrames('no')).toEqual([]);
});
