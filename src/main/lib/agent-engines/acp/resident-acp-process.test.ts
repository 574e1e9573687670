import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { JsonRpcError } from '../failures/acp-errors.ts';
import { ResidentAcpProcess } from './resident-acp-process.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const silence = () => new Promise<never>(() => {});

function createResident({
  answer = silence as () => Promise<unknown>,
  isWindows = false,
  pendingRequestCount = 1,
} = {}) {
  const connection = {
    request: vi.fn<() => Promise<unknown>>(answer),
    close: vi.fn<() => void>(),
    transportFailure: false,
    pendingRequestCount,
  };
  const terminate = vi.fn<() => Promise<void>>(async () => {});
  const onStopped = vi.fn<() => void>();
  const resident = new ResidentAcpProcess({
    process: { terminate },
    connection,
    platform: { isWindows },
    onDiagnostic() {},
    onStopped,
  });
  return { resident, connection, terminate, onStopped };
}

it.for([
  [
    'an error response',
    { answer: () => Promise.reject(new JsonRpcError('probe', { code: -32_601 })) },
    true,
    false,
  ],
  ['silence', { pendingRequestCount: 2 }, false, true],
  ['silence of an idle engine on Windows', { isWindows: true }, false, true],
  [
    'silence of a busy engine on Windows',
    { isWindows: true, pendingRequestCount: 2 },
    false,
    false,
  ],
] as const)('judges the health by %s', async ([, options, isHealthy, isStopped]) => {
  const { resident, connection } = createResident(options);
  const probe = resident.probeHealth();
  await vi.advanceTimersByTimeAsync(10_000);

  expect(await probe).toBe(isHealthy);
  expect(connection.close.mock.calls).toEqual(
    isStopped ? [['Resident engine did not answer health probe', 'health-timeout']] : [],
  );
});

it('shares one stop, retries it once, and lets a later stop try again', async () => {
  const { resident, terminate, onStopped } = createResident();
  terminate.mockRejectedValueOnce(new Error('first')).mockRejectedValueOnce(new Error('second'));
  const stops = Promise.allSettled([resident.stop(), resident.stop()]);
  await vi.advanceTimersByTimeAsync(1000);

  expect(await stops).toMatchObject([{ reason: { message: 'second' } }, { status: 'rejected' }]);
  expect([terminate.mock.calls.length, onStopped.mock.calls.length]).toEqual([2, 0]);
  await resident.stop();
  expect(onStopped).toHaveBeenCalledOnce();
});

it.for([
  [1000, [['session/close', { sessionId: 'late' }]], true],
  [20_000, [], false],
] as const)('reaps an abandoned open that takes %i ms', async ([delay, requests, isKept]) => {
  const { resident, connection, terminate } = createResident({ answer: async () => ({}) });
  void resident.reapAbandonedOpen(
    new Promise((resolve) => setTimeout(resolve, delay, { sessionId: 'late' })),
  );
  resident.release();
  expect(resident.isAvailable).toBe(false);
  await vi.advanceTimersByTimeAsync(30_000);

  expect(connection.request.mock.calls).toEqual(requests);
  expect([resident.isAvailable, terminate.mock.calls.length]).toEqual([isKept, isKept ? 0 : 1]);
});
