import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  crashLimit,
  crashWindowMs,
  GUEST_CRASHED_EVENT,
  useWebviewCrashRecovery,
} from './use-webview-crash-recovery.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => void vi.useRealTimers());

function renderHost(enabled = true) {
  const webviewRef = { current: document.createElement('div') };
  const src = 'https://a.example/page?token=secret';
  const { result } = renderHook(() =>
    useWebviewCrashRecovery({ webviewRef, tag: 'test', src, enabled }),
  );
  const crash = (): void =>
    act(() => void webviewRef.current.dispatchEvent(new Event(GUEST_CRASHED_EVENT)));
  return { result, crash };
}

test('a guest that keeps crashing is given up until the user retries', () => {
  const { result, crash } = renderHost();
  for (let count = 0; count < crashLimit; count += 1) crash();
  expect(result.current).toMatchObject({ remountKey: crashLimit, beyondRetry: false });
  crash();
  expect(result.current).toMatchObject({ remountKey: crashLimit, beyondRetry: true });
  expect(JSON.stringify(vi.mocked(console.error).mock.calls)).not.toContain('secret');

  act(() => result.current.retry());
  for (let count = 0; count < crashLimit; count += 1) crash();
  expect(result.current).toMatchObject({ remountKey: 2 * crashLimit + 1, beyondRetry: false });
});

test('rare crashes are recovered without end', () => {
  const { result, crash } = renderHost();
  for (let count = 0; count < 3 * crashLimit; count += 1) {
    crash();
    vi.advanceTimersByTime(crashWindowMs);
  }
  expect(result.current).toMatchObject({ remountKey: 3 * crashLimit, beyondRetry: false });
});

test('a disabled host recovers nothing', () => {
  const { result, crash } = renderHost(false);
  crash();
  expect(result.current.remountKey).toBe(0);
});
