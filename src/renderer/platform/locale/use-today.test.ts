import { act, renderHook } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useToday } from './use-today.ts';

it('knows the new day soon after the computer has slept over midnight', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 18) });
  onTestFinished(() => void vi.useRealTimers());
  const { result } = renderHook(useToday);
  // Timers stand still during a sleep, while the clock goes on.
  vi.setSystemTime(new Date(2026, 2, 6, 8));
  act(() => void vi.advanceTimersByTime(60_000));
  expect(result.current).toEqual(new Date(2026, 2, 6));
});
