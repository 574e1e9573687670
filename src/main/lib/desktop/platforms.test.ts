import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { allocateHiddenConsoleOnWindows } from './hidden-console.ts';
import {
  checkRedirectGuard,
  redirectFromDiskImage,
  repairDockIconCacheOnce,
} from './mac-maintenance.ts';
import { PhysicalKeyboard } from './physical-keyboard.ts';
import { syncMacTrafficLightPosition } from './traffic-lights.ts';

afterEach(() => vi.useRealTimers());

it('allocates one hidden console, and only on Windows', () => {
  const addon = { isAvailable: true, allocateHiddenConsole: vi.fn<() => boolean>(() => true) };
  const calls = ['linux', 'win32', 'win32'].map((platform) => {
    allocateHiddenConsoleOnWindows(log, { platform, getAddon: () => addon });
    return addon.allocateHiddenConsole.mock.calls.length;
  });
  expect(calls).toEqual([0, 1, 1]);
});

it('hands a launch from a disk image over to the installed copy', async () => {
  const applications = temporaryDirectory();
  mkdirSync(path.join(applications, 'Work.app'));
  const opened = { exitCode: 0, stdout: '', stderr: '', timedOut: false, truncated: false };
  const run = vi.fn<RunProgram>(async () => opened);
  const redirect = (bundle: string, isAllowed = true) =>
    redirectFromDiskImage({
      platform: 'darwin',
      isPackaged: true,
      executable: `${bundle}/Contents/MacOS/node`,
      applications,
      run,
      mayRedirect: () => isAllowed,
    });
  expect(await redirect('/Applications/Work.app')).toBe(false);
  expect(await redirect('/Volumes/Image/Other.app')).toBe(false);
  expect(await redirect('/Volumes/Image/Work.app', false)).toBe(false);
  expect(await redirect('/Volumes/Image/Work.app')).toBe(true);
  expect(run.mock.calls).toEqual([['open', ['-n', path.join(applications, 'Work.app')]]]);
});

it('stops a redirect loop, but never because of its own failure', () => {
  const userData = temporaryDirectory();
  writeFileSync(path.join(userData, '.dmg-redirect.json'), '{corrupt');
  const answers = [0, 1, 2, 3, 60_001].map((now) => checkRedirectGuard(userData, now));
  expect(answers).toEqual([true, true, true, false, true]);
  const afterClockChange = [-1, -1, -1].map((now) => checkRedirectGuard(userData, now));
  expect(afterClockChange).toEqual([true, true, true]);
  expect(checkRedirectGuard('/nowhere')).toBe(true);
});

it('restarts the Dock once in a packaged macOS build, even if that fails', async () => {
  const failure = { exitCode: 1, stdout: '', stderr: '', timedOut: false, truncated: false };
  const run = vi.fn<RunProgram>(async () => failure);
  const deps = {
    platform: 'darwin',
    isPackaged: true,
    userData: temporaryDirectory(),
    run,
    wait: async () => {},
  };
  await repairDockIconCacheOnce({ ...deps, platform: 'linux' });
  await repairDockIconCacheOnce({ ...deps, isPackaged: false });
  expect(run).not.toHaveBeenCalled();
  await repairDockIconCacheOnce(deps);
  await repairDockIconCacheOnce(deps);
  expect(run).toHaveBeenCalledExactlyOnceWith('killall', ['Dock'], { timeout: 3000 });
});

it.each([
  [{ zoomFactor: 1 }, { x: 16, y: 17 }],
  [
    { zoomFactor: 1.25, isCompact: true },
    { x: 12, y: 16 },
  ],
  [
    { zoomFactor: 0.5, headerHeight: 20 },
    { x: 16, y: 0 },
  ],
])('centres the title-bar buttons for %j', (header, position) => {
  const setButtonPosition = vi.fn<(position: object) => void>();
  syncMacTrafficLightPosition({ ...header, isClosed: false, setButtonPosition }, 'darwin');
  expect(setButtonPosition).toHaveBeenCalledExactlyOnceWith(position);
});

it('assumes no keyboard on HarmonyOS unless the host says so in time', async () => {
  vi.useFakeTimers();
  const ask = async (platform: string, call: (answer: (value: unknown) => void) => void) => {
    const broadcasts: boolean[] = [];
    const attached = new PhysicalKeyboard({
      platform,
      callArkTSFunction: (_name, answer) => call(answer),
      broadcastKeyboardChange: (value) => broadcasts.push(value),
      log,
    }).hasPhysicalKeyboardAttached();
    await vi.runAllTimersAsync();
    return [await attached, ...broadcasts];
  };
  const fail = (): never => {
    throw new Error('no bridge');
  };
  expect(await ask('linux', fail)).toEqual([true]);
  expect(await ask('openharmony', (answer) => answer(true))).toEqual([true, true]);
  expect(await ask('openharmony', (answer) => answer('true'))).toEqual([false, false]);
  expect(await ask('openharmony', () => {})).toEqual([false]);
  expect(await ask('openharmony', fail)).toEqual([false]);
});
