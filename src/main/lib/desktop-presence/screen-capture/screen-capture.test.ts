import { chmodSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import type { ScreenCaptureMode } from '#shared/screen-capture.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { captureHarmonyScreenshot, type HarmonyBridge } from './harmony-screenshot.ts';
import { isScreenCapturePermissionError } from './permission-error.ts';
import { ZuvadezShortcut } from './zuvadez-shortcut.ts';
import { ZuvadezStdioClient } from './zuvadez-stdio-client.ts';

/** Answers like the capture program: the first request with a picture, the second with an error. */
const program = `#!${process.execPath}
let count = 0;
require('readline').createInterface(process.stdin).on('line', (line) => {
  const { requestId } = JSON.parse(line);
  const capture = { requestId, target: 'Mail', axText: 'Dear Ann', screenshotDataURL: 'data:image/png;base64,AA==' };
  const failure = { requestId, error: 'Screen Recording is not allowed', reason: 'denied' };
  if (count === 2) process.exit();
  console.log(JSON.stringify(count++ === 0 ? capture : failure));
});`;

function createShortcut(platform = 'darwin', kernelRelease = '24.1.0') {
  const state = { mode: 'none' as ScreenCaptureMode, isGranted: true, started: 0, hasWindow: true };
  const shortcuts = new Map<string, () => void>();
  const sent: [string, unknown][] = [];
  const executable = path.join(temporaryDirectory(), 'computer-use');
  writeFileSync(executable, program);
  chmodSync(executable, 0o700);
  const zuvadez = new ZuvadezShortcut({
    platform,
    kernelRelease,
    settings: { readMode: () => state.mode, writeMode: (mode) => void (state.mode = mode) },
    hasAccessibilityPermission: async () => state.isGranted,
    async register(accelerator, onPressed) {
      shortcuts.set(accelerator, onPressed);
      return () => void shortcuts.delete(accelerator);
    },
    isRecording: () => false,
    prepareComputerUse: async () => ({
      executable,
      pluginDirectory: '/plugin',
      runtimeApplication: '/plugin/app',
    }),
    prepareLogsDirectory: async () => '/logs',
    createClient(...values) {
      state.started += 1;
      return new ZuvadezStdioClient(...values);
    },
    findWindow: () =>
      state.hasWindow
        ? ({
            page: { send: (channel: string, value: unknown) => sent.push([channel, value]) },
          } as never)
        : undefined,
    bringToFront: () => {},
    log,
  });
  return { zuvadez, state, shortcuts, sent };
}

it('captures the window in front, and starts the program again after it has ended', async () => {
  const { zuvadez, state, shortcuts, sent } = createShortcut();
  expect(await zuvadez.setZuvadezShortcutMode('command-shift-2')).toBe(true);
  const press = shortcuts.get('CommandOrControl+Shift+2')!;
  const expected = [
    ['zuvadez:captured', { target: 'Mail', axText: 'Dear Ann' }],
    ['zuvadez:failed', { reason: 'permission' }],
    ['zuvadez:failed', { reason: 'closed' }],
    ['zuvadez:captured', { target: 'Mail' }],
  ];
  for (const index of expected.keys()) {
    press();
    await eventually(() => sent.length).toBe(index + 1);
  }
  expect(sent).toMatchObject(expected);
  expect(state.started).toBe(2);
  state.hasWindow = false;
  await zuvadez.capture();
  expect(sent).toHaveLength(4);
  zuvadez.dispose();
  expect(shortcuts.size).toBe(0);
});

it('keeps the mode while its shortcut cannot be registered', async () => {
  const windows = createShortcut('win32');
  expect(await windows.zuvadez.setZuvadezShortcutMode('none')).toBe(true);
  expect(await windows.zuvadez.setZuvadezShortcutMode('option-shift-s')).toBe(false);
  expect(windows.state.mode).toBe('option-shift-s');

  const mac = createShortcut();
  mac.state.isGranted = false;
  expect(await mac.zuvadez.setZuvadezShortcutMode('option-shift-s')).toBe(false);
  mac.state.isGranted = true;
  await mac.zuvadez.onAccessibilityChanged(true);
  expect([...mac.shortcuts.keys()]).toEqual(['Alt+Shift+S']);
  await mac.zuvadez.onAccessibilityChanged(false);
  expect(mac.shortcuts.size).toBe(0);
});

it('applies the last of several quick choices', async () => {
  const { zuvadez, state, shortcuts } = createShortcut();
  const choices = ['option-shift-s', 'control-option-s', 'none'] as const;
  await Promise.all(choices.map((mode) => zuvadez.setZuvadezShortcutMode(mode)));
  expect([state.mode, shortcuts.size]).toEqual(['none', 0]);
});

it.each([
  ['24.1.0', { isSupported: true }],
  ['25.0.0', { isSupported: true }],
  ['22.6.0', { currentMacOSVersion: '13', requiredMacOSVersion: '14' }],
  ['unknown', { currentMacOSVersion: null, requiredMacOSVersion: '14' }],
])('says whether the macOS with the kernel %s is supported', (release, expected) => {
  expect(createShortcut('darwin', release).zuvadez.getZuvadezSupportStatus()).toMatchObject(
    expected,
  );
});

it('recognises a missing permission', () => {
  expect(isScreenCapturePermissionError('Denied by Tcc')).toBe(true);
  expect(isScreenCapturePermissionError('connection reset')).toBe(false);
});

it.each<[string, HarmonyBridge, string]>([
  ['an error', (...call) => answer(call, undefined, 'no screen'), 'no screen'],
  [
    'another format',
    (...call) => answer(call, 'data:image/jpeg;base64,AA=='),
    'invalid image data',
  ],
  ['nothing', (...call) => answer(call, 'data:image/png;base64,'), 'image is empty'],
  ['no answer', () => {}, 'bridge timed out'],
  ['a broken bridge', () => JSON.parse('{'), 'JSON'],
])('reports %s of the HarmonyOS bridge', async (_name, callBridge, message) => {
  const deps = { platform: 'openharmony', callBridge, timeoutMs: 20 };
  await expect(captureHarmonyScreenshot({}, deps)).rejects.toThrow(message);
});

it('returns the picture of the HarmonyOS bridge', async () => {
  const callBridge: HarmonyBridge = (...call) => answer(call, 'data:image/png;base64,AQI=');
  const deps = { platform: 'openharmony', callBridge };
  expect([...(await captureHarmonyScreenshot({}, deps))]).toEqual([1, 2]);
  const elsewhere = captureHarmonyScreenshot({}, { ...deps, platform: 'linux' });
  await expect(elsewhere).rejects.toThrow('only available on HarmonyOS');
});

function answer([, , , reply]: Parameters<HarmonyBridge>, ...values: unknown[]): void {
  (reply as (...values: unknown[]) => void)(...values);
}
