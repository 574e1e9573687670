import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { registerResourceProvider } from '#main/lib/observability/resource-snapshot.ts';
import { silentLogger } from '#shared/logger.ts';
import { watchMemory } from './memory-watch.ts';

afterEach(() => {
  vi.useRealTimers();
});

it('logs once what holds the memory, even if an area cannot tell', () => {
  vi.useFakeTimers();
  const warn = vi.fn<(message: string, data?: unknown) => void>();
  let usedShare = 0.5;
  onTestFinished(watchMemory({ readUsedShare: () => usedShare, log: { ...silentLogger, warn } }));
  onTestFinished(registerResourceProvider('engines', () => ({ activeRuntimeCount: 30 })));
  onTestFinished(
    registerResourceProvider('sessions', () => {
      throw new Error('closed');
    }),
  );
  vi.advanceTimersByTime(60_000);
  expect(warn).not.toHaveBeenCalled();
  usedShare = 0.9;
  vi.advanceTimersByTime(120_000);
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    'Memory is running short',
    expect.objectContaining({
      trigger: 'main-heap',
      suspectedChains: ['engine-sessions-stay-open'],
      providers: {
        process: expect.objectContaining({ heapUsed: expect.any(Number) as number }) as object,
        engines: { activeRuntimeCount: 30 },
        sessions: { error: 'closed' },
      },
    }),
  );
});
