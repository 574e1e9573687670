import { afterEach, expect, it, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import {
  HarmonyPermissionFlow,
  RELAUNCH_FOCUS_SETTLE_MS,
  RELAUNCH_MAX_ATTEMPTS,
  RELAUNCH_RETRY_DELAY_MS,
  SETTINGS_APP_INFO_URI,
} from './permission-flow.ts';

afterEach(() => void vi.useRealTimers());

function setUp({ hasInfoPage = true } = {}) {
  const steps: unknown[] = [];
  const window = {
    isClosed: false,
    show: async () => void steps.push('show'),
    focus: async () => void steps.push('focus'),
  };
  const flow = new HarmonyPermissionFlow({
    callBridge(name, _kind, args) {
      if (!hasInfoPage && name.endsWith('ShowAppInfoSettings')) throw new Error('Unknown function');
      steps.push([name, ...args]);
    },
    getMainWindow: () => window,
    relaunch: () => void steps.push('relaunch'),
    log,
  });
  return { flow, steps };
}

it.each([
  [true, ['ContextPathAdapter.ShowAppInfoSettings']],
  [false, ['ContextPathAdapter.ShowSystemSettings', SETTINGS_APP_INFO_URI]],
])('opens the settings page that the system has (%s)', (hasInfoPage, call) => {
  const { flow, steps } = setUp({ hasInfoPage });
  flow.jumpToAppInfoSettings();
  expect(steps).toEqual([call]);
});

it('repeats an ignored restart a few times, each time with the window in front', async () => {
  vi.useFakeTimers();
  const { flow, steps } = setUp();
  await flow.requestHarmonyRestart();
  await vi.advanceTimersByTimeAsync((RELAUNCH_FOCUS_SETTLE_MS + RELAUNCH_RETRY_DELAY_MS) * 10);
  const attempt = ['show', 'focus', 'relaunch'];
  expect(steps).toEqual(Array.from({ length: RELAUNCH_MAX_ATTEMPTS }, () => attempt).flat());
});
