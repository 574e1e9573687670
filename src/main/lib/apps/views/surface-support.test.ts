import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFileDragProvider, FileDragStateMonitor } from './surface-support.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const unsupported = { supported: false, active: false, sessionId: 0 };

test('watches for dragged files only while somebody asks', () => {
  const state = { supported: true, active: true, sessionId: 3 };
  const stopFileDragMonitor = vi.fn<() => void>();
  const native = { getFileDragState: vi.fn<() => unknown>(() => state), stopFileDragMonitor };
  const provider = createFileDragProvider({ platform: 'win32', load: () => native });
  const monitor = new FileDragStateMonitor(provider);
  for (const wait of [1000, 1000, 1500]) {
    expect(monitor.read()).toEqual(state);
    expect(stopFileDragMonitor).not.toHaveBeenCalled();
    vi.advanceTimersByTime(wait);
  }
  expect(stopFileDragMonitor).toHaveBeenCalledOnce();
  for (const broken of [{ ...state, sessionId: -1 }, { ...state, active: 1 }, null]) {
    native.getFileDragState.mockReturnValue(broken);
    expect(monitor.read()).toEqual(unsupported);
  }
  monitor.dispose();
  expect(monitor.read()).toEqual(unsupported);
  const none = createFileDragProvider({ platform: 'linux', load: () => native });
  expect(none.read()).toEqual(unsupported);
});
