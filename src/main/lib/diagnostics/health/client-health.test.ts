import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { ClientHealthReporter, startClientHealth } from './client-health.ts';
import { ClientHealthService } from './client-health-service.ts';
import {
  collectProcessMemory,
  type MemorySummary,
  type ProcessMemorySnapshot,
  summarizeProcessMemory,
} from './process-memory.ts';

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 2, 1, 23, 50) }));
afterEach(() => void vi.useRealTimers());

const group = (count: number) => ({
  virtual_bytes: count * 10,
  physical_bytes: count,
  process_count: count,
});
const snapshotOf = (main: number, renderer = 0): ProcessMemorySnapshot => ({
  virtual_metric: 'private',
  physical_metric: 'working_set',
  virtual_estimated: false,
  failed_process_count: 0,
  groups: {
    main: group(main),
    browser: group(0),
    renderer: group(renderer),
    gpu: group(0),
    utility: group(0),
    child: group(0),
  },
});

it('reports each day once, again after a failure, and measures memory around sign-ins', async () => {
  const calls: string[] = [];
  const errors: unknown[] = [];
  const answers: (boolean | Error)[] = [false, new Error('offline'), true, true];
  const service = new ClientHealthService({
    async reportOnline(date) {
      calls.push(date);
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    reportMemory: async (scene) => void calls.push(scene),
    onError: (error) => errors.push(error),
  });
  service.start();
  await vi.advanceTimersByTimeAsync(300_000);
  expect([calls, errors]).toEqual([['2026-03-01', '2026-03-01'], [new Error('offline')]]);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(calls.slice(2)).toEqual(['2026-03-02']);

  service.onLoginPageShown();
  service.onLoginPageShown();
  service.onLoginCompleted(Date.now() - 4000);
  await vi.advanceTimersByTimeAsync(5999);
  expect(calls.slice(3)).toEqual(['login_page']);
  await vi.advanceTimersByTimeAsync(1);
  expect(calls.slice(4)).toEqual(['after_login']);

  service.onLoginCompleted();
  service.dispose();
  await vi.advanceTimersByTimeAsync(2 * 86_400_000);
  expect(calls).toHaveLength(5);
});

it('sends what the tracking service needs, also if the memory cannot be measured', async () => {
  const events: TrackingEvent[] = [];
  const reporter = new ClientHealthReporter({
    tracking: {
      track: (event) => void events.push(event),
      async trackImmediate(event) {
        events.push(event);
        return false;
      },
    },
    collectMemory: () => Promise.reject(new Error('no helper')),
    log: silentLogger,
  });
  expect(await reporter.reportDailyOnline('2026-03-01')).toBe(false);
  await reporter.reportMemorySnapshot('login_page');
  expect(events).toMatchObject([
    { event_type: 'client_health_stability', status: 'normal', stat_date: '2026-03-01' },
    { event_type: 'client_health_memory_login_page', collection_status: 'failed' },
  ]);
  expect(new Set(events.map(({ event_id }) => event_id)).size).toBe(2);
});

it('reports a day once however often the application starts, and only installed packages do', async () => {
  openTestDatabase();
  const messages: string[] = [];
  const log = { ...silentLogger, info: (message: string) => void messages.push(message) };
  const listeners = new Set<() => void>();
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  const auth = {
    getUser: () => undefined,
    onAuthLoginCompleted: subscribe,
    onAuthContextCleared: subscribe,
  };
  for (const isPackaged of [false, true, true]) {
    const { dispose } = startClientHealth(auth, Date.now(), { isPackaged, log });
    await vi.advanceTimersByTimeAsync(1);
    expect(listeners.size).toBe(isPackaged ? 2 : 0);
    dispose();
    expect(listeners.size).toBe(0);
  }
  expect(messages).toEqual([
    'Client health event triggered',
    'Client health observation started',
    'Client health online submission',
    'Client health observation started',
  ]);
});

it('measures the processes with the updater', async () => {
  vi.useRealTimers();
  const requests: unknown[] = [];
  const collect = (platform: string, program: string | undefined, output = '') => {
    const runProgram: RunProgram = async (file, args, options) => {
      requests.push([file, JSON.parse(args[0]!), options]);
      return { exitCode: 0, stdout: output, stderr: '', timedOut: false, truncated: false };
    };
    const getBrowserProcesses = async () => [
      { pid: 7, type: 'GPU' },
      { pid: 8, type: 'network.mojom.NetworkService' },
    ];
    return collectProcessMemory({
      platform,
      findProgram: () => program,
      getBrowserProcesses,
      runProgram,
    });
  };
  const unsupported: MemorySummary = { collection_status: 'unsupported' };
  expect(await collect('linux', 'Updater')).toEqual(unsupported);
  expect(await collect('win32', undefined)).toEqual(unsupported);
  expect(requests).toEqual([]);
  await expect(collect('win32', 'Updater', '{"groups":{}}')).rejects.toThrow('virtual_metric');
  const summary = await collect('darwin', 'Updater', JSON.stringify(snapshotOf(1, 2)));
  expect(summary).toMatchObject({
    collection_status: 'complete',
    virtual_estimated: 0,
    renderer_virtual_bytes: 20,
    total_physical_bytes: 3,
    total_process_count: 3,
  });
  expect(requests.at(-1)).toEqual([
    'Updater',
    {
      mode: 'process_snapshot',
      oneshot: true,
      process_snapshot: {
        root_pid: process.pid,
        processes: [
          { pid: process.pid, role: 'main' },
          { pid: 7, role: 'gpu' },
          { pid: 8, role: 'utility' },
        ],
      },
    },
    { timeout: 5000, maxOutput: 1024 * 1024 },
  ]);
  const partial = summarizeProcessMemory({ ...snapshotOf(1), failed_process_count: 1 });
  expect(partial.collection_status).toBe('partial');
  expect(summarizeProcessMemory(snapshotOf(0)).collection_status).toBe('failed');
});
