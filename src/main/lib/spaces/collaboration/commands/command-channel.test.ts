import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { CommandChannel } from './command-channel.ts';

const command = { kind: 'stop', commandId: 'a', messageId: 'm' } as const;
const done = { status: 200, data: { commandId: 'a', status: 'SUCCEEDED' } };
const refused = { status: 403, data: { code: 'FORBIDDEN' } };
const lost = undefined;

const forbidden = { commandId: 'a', status: 'FAILED', code: 'FORBIDDEN' };
const unknown = {
  code: 'RESULT_UNKNOWN',
  details: { operationId: 'a', executionUncertain: true, lastDurableStatus: 'UNKNOWN' },
};
const busy = { status: 503, data: {} };
const missing = { status: 404, data: {} };

test.each([
  ['is carried out', [done], 'POST', done.data],
  ['is refused', [refused], 'POST', forbidden],
  ['has arrived, but its answer was lost', [lost, done], 'POST GET', done.data],
  ['has never arrived', [lost, missing, done], 'POST GET POST', done.data],
  ['meets a service that restarts', [busy, lost, done], 'POST GET POST', done.data],
  ['gets no answer at all', [lost, lost, lost], 'POST GET POST', unknown],
])('a command %s', async (_name, answers, methods, outcome) => {
  const requests: string[] = [];
  const channel = new CommandChannel({
    async request({ method }) {
      const answer = answers[requests.push(method) - 1];
      if (!answer) throw new Error('socket hang up');
      return { ...answer, ok: answer.status === 200 };
    },
    log,
  });
  const result = await channel.execute('s', command).catch((error: unknown) => error);
  expect(result).toMatchObject(outcome);
  expect(requests.join(' ')).toBe(methods);
});
