import { describe, expect, it, vi } from 'vitest';
import type { GlobalKeyEvent } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { matchesKeybinding } from '#shared/keyboard/keybinding.ts';
import { silentLogger } from '#shared/logger.ts';
import { convertToShellAccelerator } from './accelerator.ts';
import { AccessibilityPermission } from './accessibility-permission.ts';
import { GlobalInputHook } from './global-input-hook.ts';
import { GlobalKeyboardListener, type MacKeyboardMonitor } from './global-keyboard-listener.ts';
import { QuickPickShortcut } from './quick-pick-shortcut.ts';
import { ShortcutRecording } from './shortcut-recording.ts';

it.each([
  ['cmd+shift+f12', 'CommandOrControl+Shift+F12'],
  ['mod+k', 'CommandOrControl+K'],
  ['Ctrl+Alt+Space', 'Control+Alt+Space'],
  ['ctrl+ ', 'Control+Space'],
  ['alt+pageup', 'Alt+Pageup'],
  ['opt+arrowup', 'Alt+Up'],
])('names the keys %s as the shell does', (keybinding, accelerator) => {
  expect(convertToShellAccelerator(keybinding)).toBe(accelerator);
});

const key = (name: string, code: string, ...held: string[]) => ({
  key: name,
  code,
  metaKey: held.includes('meta'),
  ctrlKey: held.includes('ctrl'),
  altKey: held.includes('alt'),
  shiftKey: held.includes('shift'),
});

it.each([
  ['cmd+w', key('w', 'KeyW', 'ctrl'), false, true],
  ['cmd+w', key('w', 'KeyW', 'meta'), true, true],
  ['cmd+w', key('w', 'KeyW', 'ctrl'), true, false],
  ['cmd+w', key('w', 'KeyW', 'ctrl', 'shift'), false, false],
  ['?', key('?', 'Slash', 'shift'), false, true],
  // A Russian layout, where the key "W" writes another letter.
  ['ctrl+w', key('ц', 'KeyW', 'ctrl'), false, true],
  // A French layout, where digits need Shift.
  ['ctrl+1', key('&', 'Digit1', 'ctrl'), false, false],
  ['ctrl+1', key('&', 'Digit1', 'ctrl'), true, true],
])('compares %s with a pressed key', (binding, event, isMac, expected) => {
  expect(matchesKeybinding(event, binding, isMac)).toBe(expected);
});

/** Stands for a system on which other programs may hold shortcuts. */
function createSystem({ taken = [] as string[], stored = 'ctrl+k', hasPermission = true } = {}) {
  const registered = new Map<string, () => void>();
  const keys = new Emitter<GlobalKeyEvent>();
  const state = { stored, hasPermission, toggles: 0, canWatch: true };
  const recording = new ShortcutRecording();
  const log = silentLogger;
  const hook = new GlobalInputHook({
    watchKeys: async (listener) => (state.canWatch ? keys.on(listener) : null),
    log,
  });
  const loadModule = () => ({});
  const keyboard = new GlobalKeyboardListener({ platform: 'linux', loadModule, hook, log });
  const shortcut = new QuickPickShortcut({
    async register(accelerator, onPressed) {
      if (taken.includes(accelerator) || registered.has(accelerator)) return 'taken';
      registered.set(accelerator, onPressed);
      return () => void registered.delete(accelerator);
    },
    keyboard,
    recording,
    hasAccessibilityPermission: async () => state.hasPermission,
    settings: {
      readShortcut: () => state.stored,
      readSavedShortcut: () => state.stored,
      writeShortcut: (next) => void (state.stored = next),
      readDoubleTap: () => ({ modifier: 'shift', thresholdMs: 400 }),
    },
    toggleQuickPick: () => void (state.toggles += 1),
    log,
  });
  const tap = (...codes: string[]): void => {
    for (const code of codes) {
      keys.emit({ kind: 'down', code });
      keys.emit({ kind: 'up', code });
    }
  };
  return { shortcut, state, registered, recording, tap };
}

describe('the shortcut of the quick pick', () => {
  it('is kept until a new one works', async () => {
    const { shortcut, state, registered } = createSystem({ taken: ['Control+Space'] });
    await shortcut.start();
    expect(await shortcut.change('ctrl+space')).toEqual({ shortcut: 'ctrl+k', state: 'taken' });
    expect((await shortcut.change('shift+k')).state).toBe('invalid');
    expect([...registered.keys()]).toEqual(['Control+K']);
    expect(await shortcut.change('alt+j')).toEqual({ shortcut: 'alt+j', state: 'active' });
    expect([...registered.keys()]).toEqual(['Alt+J']);
    await shortcut.change('none');
    expect([registered.size, shortcut.getStatus().state]).toEqual([0, 'off']);
    expect(state.stored).toBe('none');
  });

  it('comes back if two taps of a key cannot be detected', async () => {
    const { shortcut, state, registered } = createSystem();
    await shortcut.start();
    state.canWatch = false;
    expect((await shortcut.change('double-tap')).state).toBe('unsupported');
    state.hasPermission = false;
    expect((await shortcut.change('double-tap')).state).toBe('permission');
    expect([...registered.keys()]).toEqual(['Control+K']);
  });

  it('can be two taps of a modifier without another key in between', async () => {
    const { shortcut, state, registered, tap } = createSystem();
    await shortcut.start();
    await shortcut.change('double-tap');
    expect(registered.size).toBe(0);
    tap('ShiftLeft', 'KeyA', 'ShiftLeft');
    expect(state.toggles).toBe(0);
    tap('ShiftRight');
    expect(state.toggles).toBe(1);
    tap('ShiftLeft');
    expect(state.toggles).toBe(1);
  });

  it('leaves its keys to a page that records new ones', async () => {
    const { shortcut, registered, recording } = createSystem();
    await shortcut.start();
    const focus = new Emitter<boolean>();
    const never = new Emitter().on;
    const page = { onUnloaded: never, onCrashed: never } as never;
    const window = { isClosed: false, isFocused: true, onClosed: never, onFocusChanged: focus.on };
    const sender = { page, window, isCurrent: true };
    recording.setShortcutRecording(sender, 'a', true);
    recording.setShortcutRecording(sender, 'b', true);
    recording.setShortcutRecording(sender, 'a', false);
    expect([registered.size, recording.isPageRecording(page)]).toEqual([0, true]);
    focus.emit(false);
    await vi.waitFor(() => expect([...registered.keys()]).toEqual(['Control+K']));
    expect(recording.isRecording).toBe(false);
    for (const [change, message] of [
      [{ isCurrent: false }, 'sender is destroyed'],
      [{ window: { ...window, isClosed: true } }, 'requires a live owner window'],
      [{ window: { ...window, isFocused: false } }, 'window is not focused'],
    ] as const) {
      const start = () => recording.setShortcutRecording({ ...sender, ...change }, 'c', true);
      expect(start).toThrow(message);
    }
  });
});

describe('the keyboard listener', () => {
  const listen = (platform: string, loadModule: () => Partial<MacKeyboardMonitor>) => {
    const hook = new GlobalInputHook({ watchKeys: async () => null, log: silentLogger });
    return new GlobalKeyboardListener({ platform, loadModule, hook, log: silentLogger });
  };

  it('uses the native monitor of macOS and stops it with its last consumer', async () => {
    let send: (event: GlobalKeyEvent) => void = () => {};
    let isActive = false;
    const keyboard = listen('darwin', () => ({
      startKeyboardMonitor(onKey) {
        send = onKey;
        return (isActive = true);
      },
      stopKeyboardMonitor: () => void (isActive = false),
      isKeyboardMonitorActive: () => isActive,
    }));
    const seen: string[] = [];
    expect(await keyboard.attach('a', ({ code }) => seen.push(code))).toBe(true);
    expect(await keyboard.attach('b', () => {})).toBe(true);
    send({ kind: 'down', code: 'KeyA' });
    keyboard.detachGlobalKeyboardConsumer('b');
    expect([seen, isActive]).toEqual([['KeyA'], true]);
    keyboard.detachGlobalKeyboardConsumer('a');
    expect(isActive).toBe(false);
  });

  it('does not try a missing module twice, and has none on HarmonyOS', async () => {
    const load = vi.fn<() => Partial<MacKeyboardMonitor>>(() => ({
      startKeyboardMonitor: () => true,
    }));
    const keyboard = listen('darwin', load);
    expect(await keyboard.attach('a', () => {})).toBe(false);
    expect(await keyboard.attach('a', () => {})).toBe(false);
    expect(load).toHaveBeenCalledOnce();
    expect(await listen('openharmony', load).attach('a', () => {})).toBe(false);
  });
});

it('reports a change of the accessibility permission at the next activation', async () => {
  let answer = 'true\n';
  const result = { exitCode: 0, stderr: '', timedOut: false, truncated: false };
  const permission = new AccessibilityPermission({
    platform: 'darwin',
    runProgram: async () => ({ ...result, stdout: answer }),
    log: silentLogger,
  });
  const changes: boolean[] = [];
  permission.onChanged((isGranted) => changes.push(isGranted));
  await permission.onActivated();
  answer = 'false\n';
  await permission.onActivated();
  await permission.onActivated();
  expect(changes).toEqual([false]);
});
