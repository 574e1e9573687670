import { runInNewContext } from 'node:vm';
import { afterEach, expect, it, vi } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppCommandWindows } from './app-command-windows.ts';
import { HardwareTriggers } from './hardware-triggers.ts';
import { simulateVolumeUp } from './simulate-volume-up.ts';
import { findWindowHandle } from './window-handle.ts';
import { loadMacZuzMicNative, loadWindowsZuzMicNative } from './zuz-mic-module.ts';

afterEach(() => void vi.useRealTimers());

function createLog() {
  const lines: string[] = [];
  const write = (message: string): void => void lines.push(message);
  return { lines, log: { debug: write, info: write, warn: write, error: write } };
}

/** A module that remembers its calls, as the one for either system exports it. */
class Addon {
  isAvailable = true;
  calls: string[] = [];
  app: unknown;
  press = (): void => {};

  startZuzMicButton(onPressed: () => void): void {
    this.press = onPressed;
    this.calls.push('start');
  }

  stopZuzMicButton(): void {
    this.calls.push('stop');
  }

  getForegroundApplicationInfo(): unknown {
    return this.app;
  }

  registerAppCommandWindow(hwnd: number): void {
    this.calls.push(`register ${hwnd}`);
  }

  unregisterAppCommandWindow(hwnd: number): void {
    this.calls.push(`unregister ${hwnd}`);
  }
}

function start(addon: Addon, { isHandled = true } = {}) {
  const changed = new Emitter();
  const state = { isEnabled: true, toggles: [] as string[], volumeSteps: 0 };
  const module = loadWindowsZuzMicNative({ loadZuzMicWinAddon: () => addon, log: silentLogger });
  const triggers = new HardwareTriggers({
    module: module!,
    isEnabled: () => state.isEnabled,
    onEnabledChanged: changed.on,
    async toggleVoiceRecording(source) {
      state.toggles.push(source);
      return isHandled;
    },
    simulateVolumeUp: async () => void (state.volumeSteps += 1),
    log: silentLogger,
  });
  return { state, changed, triggers, stop: triggers.start() };
}

it('uses a module only if it can start and stop', () => {
  const { log, lines } = createLog();
  const startZuzMicButton = (): void => {};
  const load = (addon: unknown) => loadMacZuzMicNative({ load: () => addon, log });
  expect(load({ startZuzMicButton })).toBeNull();
  expect(lines).toEqual(['ZUZ Mic button native addon unavailable on macOS']);
  const module = load({ startZuzMicButton, stopZuzMicButton: startZuzMicButton });
  expect(Object.keys(module!)).toEqual(['start', 'stop']);

  const unavailable = Object.assign(new Addon(), { isAvailable: false });
  for (const addon of [null, unavailable]) {
    expect(loadWindowsZuzMicNative({ loadZuzMicWinAddon: () => addon, log })).toBeNull();
  }
});

it('leaves the button to an IDE of the maker as long as that is in front', () => {
  vi.useFakeTimers();
  const addon = new Addon();
  addon.app = { name: 'Fenmo IDE.exe' };
  const { stop } = start(addon);
  const show = (app: unknown): string[] => {
    addon.app = app;
    vi.advanceTimersByTime(3000);
    return addon.calls.splice(0);
  };
  expect(show(addon.app)).toEqual([]);
  expect(show({ name: 'Notes' })).toEqual(['start']);
  expect(show({ name: 'Dovri notes' })).toEqual([]);
  expect(show({ name: 'Electron', bundleId: 'com.example.dovri' })).toEqual(['stop']);
  stop();
  expect(show({ name: 'Notes' })).toEqual([]);
});

it('listens only while the user wants voice input', () => {
  const addon = new Addon();
  const { state, changed, triggers, stop } = start(addon);
  state.isEnabled = false;
  changed.emit();
  expect([addon.calls, triggers.isListening]).toEqual([['start', 'stop'], false]);
  state.isEnabled = true;
  changed.emit();
  changed.emit();
  expect([addon.calls, triggers.isListening]).toEqual([['start', 'stop', 'start'], true]);
  stop();
  expect(addon.calls.at(-1)).toBe('stop');
});

it('makes the computer louder if no window could take the press', async () => {
  const addon = new Addon();
  const used = start(addon);
  addon.press();
  const unused = start(addon, { isHandled: false });
  addon.press();
  await vi.waitFor(() => expect(unused.state.volumeSteps).toBe(1));
  expect(used.state).toMatchObject({ toggles: ['zuz-mic'], volumeSteps: 0 });
  used.stop();
  unused.stop();
});

it('raises the volume with the means of each system, and never fails', async () => {
  const { log, lines } = createLog();
  const programs: string[] = [];
  const runProgram: RunProgram = async (file, args) => {
    programs.push([file.split(/[/\\]/).at(-1), ...args].join(' '));
    return { exitCode: 1, stdout: '', stderr: 'no', timedOut: false, truncated: false };
  };
  for (const platform of ['darwin', 'win32', 'linux']) {
    await simulateVolumeUp({ platform, runProgram, log });
  }
  expect(programs).toEqual([
    'osascript -e set volume output volume ((output volume of (get volume settings)) + 6)',
    'powershell.exe -NoProfile -Command (New-Object -ComObject WScript.Shell).SendKeys([char]175)',
  ]);
  expect(lines).toEqual([
    'Failed to simulate VolumeUp via osascript',
    'Simulating VolumeUp on Windows via PowerShell SendKeys',
    'Failed to simulate VolumeUp via PowerShell',
  ]);
});

function createWindow() {
  const focusChanged = new Emitter<boolean>();
  const loaded = new Emitter();
  const closed = new Emitter();
  let title = 'Tasks';
  const page = {
    onLoaded: loaded.on,
    async evaluate(script: string) {
      const document = { title };
      const value: unknown = runInNewContext(script, { document });
      ({ title } = document);
      return value;
    },
  };
  const window = { id: 7, isClosed: false, page };
  const events = { onFocusChanged: focusChanged.on, onClosed: closed.on };
  return {
    window: { ...window, ...events } as unknown as ShellWindow,
    focusChanged,
    loaded,
    closed,
    readTitle: () => title,
  };
}

it('keeps the button away from a window until it closes', async () => {
  const addon = new Addon();
  const { log, lines } = createLog();
  const { window, focusChanged, loaded, closed } = createWindow();
  const windows = new AppCommandWindows({
    loadZuzMicWinAddon: () => addon,
    findHandle: async () => 42,
    log,
  });
  await windows.registerWindow(window);
  focusChanged.emit(true);
  focusChanged.emit(false);
  loaded.emit();
  expect(addon.calls.splice(0)).toEqual(['register 42', 'register 42', 'register 42']);
  closed.emit();
  windows.unregisterZuzMicAppCommandWindow(window);
  focusChanged.emit(true);
  expect(addon.calls).toEqual(['unregister 42']);
  expect(lines).toEqual(['ZUZ Mic AppCommand window suppression unregistered']);
});

it('finds the native window by a title that looks the same to the user', async () => {
  const { window, readTitle } = createWindow();
  let asked = '';
  const handle = await findWindowHandle(window, async (_file, _args, options) => {
    asked = options?.env?.NUVIKWORK_WINDOW_TITLE ?? '';
    expect(readTitle()).toBe(asked);
    return { exitCode: 0, stdout: '1234\r\n', stderr: '', timedOut: false, truncated: false };
  });
  expect(handle).toBe(1234);
  expect(asked).toMatch(/^Tasks[\u{2060}\u{2063}]{32}$/u);
  expect(readTitle()).toBe('Tasks');
});
