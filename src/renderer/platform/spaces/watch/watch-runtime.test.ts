import { expect, onTestFinished, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { isRetryable, toCollaborationCommandError } from './collaboration-client-error.ts';
import { TestTransport } from './test-transport.ts';
import { createCollaborationWatchRuntime, sanitizeWatchDiagnostic } from './watch-runtime.ts';
import type { CollaborationRouter } from './watch-transport.ts';

function open() {
  const server = new TestTransport();
  const resumes: (() => void)[] = [];
  const router = {
    onContextChanged: {
      subscribe: (_input: unknown, { onData }: { onData: () => void }) =>
        server.transport.onContextChanged({ next: onData, error() {} }),
    },
    status: { query: () => server.transport.getStatus(AbortSignal.timeout(1000)) },
    resume: { mutate: () => new Promise<void>((resolve) => resumes.push(resolve)) },
    recordClientDiagnostic: { mutate: async () => {} },
  };
  const client = createCollaborationWatchRuntime(router as unknown as CollaborationRouter);
  onTestFinished(() => client.dispose());
  return { client, resumes };
}

test('the main process reconnects once for several signs that the page was asleep', async () => {
  const { client, resumes } = open();
  client.notifyResume();
  client.notifyResume();
  await eventually(() => resumes.length).toBe(1);
  client.setForeground(false);
  client.setForeground(true);
  resumes[0]!();
  // The page was away in the meantime, so everything begins again.
  await eventually(() => resumes.length).toBe(2);
  client.setForeground(false);
  resumes[1]!();
  client.notifyResume();
  client.dispose();
  client.setForeground(true);
  await new Promise((resolve) => setTimeout(resolve));
  expect(resumes).toHaveLength(2);
});

test('a page can follow as many questions as an assistant asks at once', () => {
  const { client } = open();
  const onUpdate = (): void => {};
  for (let count = 0; count < 60; count += 1)
    client.observeAskHuman({ cardId: `${count}`, spaceId: 's', turnId: `${count}`, onUpdate });
  expect(client.watchEntries()).toHaveLength(60);
});

test('only known facts leave the page as diagnostics', () => {
  const event = { contextId: 'x', event: 'client.watch.registered', fields: { stage: 'register' } };
  expect(sanitizeWatchDiagnostic(event)).toEqual(event);
  const accessor = Object.defineProperty({}, 'stage', { enumerable: true, get: () => 'register' });
  for (const wrong of [
    undefined,
    { ...event, fields: undefined },
    { ...event, fields: accessor },
    { ...event, fields: { code: 'Dear Ann, this is private' } },
    { ...event, fields: { text: 'x' } },
  ])
    expect(sanitizeWatchDiagnostic(wrong)).toBeUndefined();
});

const operationId = '0f8fad5b-d9cb-469f-a165-70867728950e';

test.each([
  [
    { code: 'X', details: { operationId, durableStatus: 'PENDING', executionUncertain: true } },
    'X',
    {
      operationId,
      lastDurableStatus: 'PENDING',
      executionUncertain: true,
    },
  ],
  [
    { data: { details: { operationId: operationId.slice(1), retryExpired: false } } },
    'REQUEST_FAILED',
    {
      retryExpired: false,
    },
  ],
  [
    { details: { lastDurableStatus: 'LOST', diagnostic: { guardReason: 'x' } } },
    'REQUEST_FAILED',
    undefined,
  ],
  [
    { code: 'STALE_CONTEXT', details: { diagnostic: { guardReason: 'runtime_changed' } } },
    'STALE_CONTEXT',
    {
      diagnostic: { guardReason: 'runtime_changed' },
    },
  ],
  ['no object', 'REQUEST_FAILED', undefined],
])('the failure %j says what is known of a command', (failure, code, fields) => {
  expect(toCollaborationCommandError(failure)).toMatchObject({ code, fields });
});

test.each([
  [true, new Error('busy')],
  [true, { data: { details: { httpStatus: '429' } } }],
  [true, { data: { details: { httpStatus: '503' } } }],
  [false, { data: { details: { httpStatus: '403' } } }],
  [false, { code: 'UNTRUSTED_WINDOW' }],
])('trying again can help: %s after %j', (expected, failure) => {
  expect(isRetryable(failure)).toBe(expected);
  expect(isRetryable(toCollaborationCommandError(failure))).toBe(expected);
});
