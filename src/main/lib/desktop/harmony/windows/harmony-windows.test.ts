import { afterEach, expect, it, vi } from 'vitest';
import type { Bounds, WindowState } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  CAPTION_WIDTH_CHANGED,
  LOWER_HALF_SPLIT_IPC,
} from '#shared/desktop-api/lower-half-split.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { HarmonyCaptionButtons } from './caption-buttons.ts';
import { AVAILABILITY_INTERVAL_MS, LowerHalfSplitService } from './lower-half-split.ts';
import { NativeWindowIds } from './native-window-ids.ts';
import { type FoldSnapshot, resolveLowerHalfSplitPlacement } from './split-placement.ts';
import { READY_TIMEOUT_MS, waitWindowReady } from './split-windows.ts';
import {
  CALLBACK_TIMEOUT_MS,
  HarmonyWindowBridge,
  MOVE_DISPLAY_RETRY_ATTEMPTS,
} from './window-bridge.ts';

afterEach(() => void vi.useRealTimers());

const display = (id: number, changes: object = {}) => ({
  id,
  width: 1000,
  height: 700,
  availArea: { left: 0, top: 0, width: 1000, height: 600 },
  ...changes,
});
const folded: FoldSnapshot = {
  foldable: true,
  primaryDisplayId: 0,
  displays: [display(0), display(5)],
  creaseRects: [{ width: 1000, height: 12.4 }],
};
const area = (width: number, height: number, top = 40) => ({
  availArea: { left: 0, top, width, height },
});

it.each([
  ['two displays', {}, { lowerDisplayId: 5, lowerBounds: { height: 700 }, seamHeight: 12 }],
  ['one pixel more', { displays: [display(0), display(5, { width: 1001 })] }, {}],
  ['the smallest area', { displays: [display(0), display(5, area(320, 240))] }, {}],
  [
    'an area below the status bar',
    { displays: [display(0), display(5, area(900, 500))] },
    { lowerBounds: { y: 40, height: 500 } },
  ],
])('places the windows for %s', (_what, changes, expected) => {
  expect(resolveLowerHalfSplitPlacement({ ...folded, ...changes })).toMatchObject(expected);
});

it.each([
  ['three displays', { displays: [display(0), display(5), display(6)] }],
  ['no crease', { creaseRects: [{ width: 0, height: 5 }] }],
  ['a device that does not fold', { foldable: false }],
  ['displays of different widths', { displays: [display(0), display(5, { width: 1002 })] }],
  ['too small an area', { displays: [display(0), display(5, area(319, 240))] }],
])('places no windows for %s', (_what, changes) => {
  expect(resolveLowerHalfSplitPlacement({ ...folded, ...changes })).toBe(null);
});

type Callback = (...values: unknown[]) => void;

/** Simulates the system's window service. */
function startHost(answer: (name: string, args: readonly unknown[]) => unknown[] | undefined) {
  const calls: string[] = [];
  const bridge = new HarmonyWindowBridge({
    isHarmony: true,
    callBridge(name, _kind, args) {
      calls.push(name.replace('AppWindow.', ''));
      const values = answer(name.replace('AppWindow.', ''), args);
      if (values) (args.at(-1) as Callback)(...values);
    },
    wait: async () => {},
    log,
  });
  return { bridge, calls };
}

const bounds = { x: 0, y: 0, width: 400, height: 300 };

it('repeats a move until the window is on the display', async () => {
  let displayId = 3;
  const { bridge, calls } = startHost((name) =>
    name === 'MoveWindowToDisplay' ? [true] : [displayId],
  );
  const move = () => bridge.moveHarmonyWindowToDisplayVerified('7', 5, bounds);
  expect(await move()).toEqual({ ok: false, error: 'display-mismatch:3' });
  const moves = calls.filter((name) => name === 'MoveWindowToDisplay');
  expect(moves).toHaveLength(MOVE_DISPLAY_RETRY_ATTEMPTS);
  displayId = 5;
  expect(await move()).toEqual({ ok: true });
  const refusing = startHost(() => [false, 'locked']);
  const refused = refusing.bridge.moveHarmonyWindowToDisplayVerified('7', 5, bounds);
  expect(await refused).toEqual({ ok: false, error: 'locked' });
  expect(refusing.calls).toHaveLength(1);
});

it('answers also when the system does not', async () => {
  vi.useFakeTimers();
  const { bridge } = startHost(() => undefined);
  const answers = Promise.all([
    bridge.getHarmonyFoldSnapshot(),
    bridge.listHarmonyWindowIds(),
    bridge.setHarmonyNavigationBarEnabled('7', true),
  ]);
  vi.advanceTimersByTime(CALLBACK_TIMEOUT_MS);
  expect(await answers).toEqual([null, null, { ok: false, error: 'set-navigation-bar-timeout' }]);
  const answering = startHost((name) => (name === 'ListWindowIds' ? ['["1","2","3"]'] : ['{']));
  expect(await answering.bridge.getHarmonyFoldSnapshot()).toBe(null);
  expect(await answering.bridge.waitForNewHarmonyWindowId(['3'])).toBe('2');
});

it('fits the window buttons into the header', () => {
  const calls: unknown[][] = [];
  const sent: unknown[] = [];
  let onWidth: Callback = () => {};
  const captions = new HarmonyCaptionButtons({
    callBridge(name, _kind, args) {
      if (name.endsWith('EnableInlineCaptionButtons')) onWidth = args[1] as Callback;
      else calls.push([name, ...args]);
    },
    getNativeWindowId: () => 7,
    getZoomFactor: () => 1,
    log,
  });
  const page = { id: 1, send: (...message: unknown[]) => void sent.push(message) };
  const window = { id: 1, isClosed: false, page };
  captions.enableHarmonyCaptionButtons(window);
  captions.setHarmonyCaptionTheme(window, true);
  captions.setHarmonyCaptionHeight(window, 50);
  expect(calls).toEqual([]);
  for (const width of [Number.NaN, -1, 120, 130]) onWidth(width);
  for (const height of [20, 50, 200, 0]) captions.setHarmonyCaptionHeight(window, height);
  expect(sent).toEqual([
    [CAPTION_WIDTH_CHANGED, 120],
    [CAPTION_WIDTH_CHANGED, 130],
  ]);
  expect(calls).toEqual([
    ['AppWindow.SetInlineCaptionTheme', 7, true],
    ...[37, 50, 112].map((height) => ['AppWindow.SetInlineCaptionHeight', 7, height]),
  ]);
});

let lastId = 0;

function openWindow(role: string) {
  const closed = new Emitter();
  const loaded = new Emitter();
  const messages: unknown[][] = [];
  const id = ++lastId;
  const page = {
    id: id + 100,
    isLoading: false,
    send: (...message: unknown[]) => void messages.push(message),
    onLoaded: loaded.on,
  };
  const window = {
    id,
    role,
    page,
    isClosed: false,
    bounds: { x: 1, y: 1, width: 500, height: 500 } as Bounds,
    state: 'maximized' as WindowState,
    getBounds: async () => window.bounds,
    setBounds: async (next: Partial<Bounds>) => void Object.assign(window.bounds, next),
    getState: async () => window.state,
    setState: async (state: WindowState) => void (window.state = state),
    async close() {
      window.isClosed = true;
      closed.emit();
      return true;
    },
    onClosed: closed.on,
  };
  return { window, messages, loaded };
}

const target = {
  layoutScopeId: 'l',
  chatId: 'c',
  subChatId: 's',
  tabs: [{ id: 'b', type: 'browser' }],
};

/** Opens a workbench window on a folded device. */
function openWorkbench({ onMove = async () => {} }: { onMove?: () => Promise<void> } = {}) {
  const system: { snapshot: FoldSnapshot } = { snapshot: folded };
  const upper = openWindow('workspace');
  const lower = openWindow('lower-half');
  const moves: number[][] = [];
  const known = ['10'];
  const { bridge } = startHost((name, args) => {
    if (name.endsWith('GetFoldSnapshot')) return [JSON.stringify(system.snapshot)];
    if (name === 'ListWindowIds') return [JSON.stringify(known)];
    if (name === 'GetActiveWindowId') return ['10'];
    if (name === 'GetWindowDisplayId') return [args[0] === '10' ? 0 : 5];
    return [true];
  });
  const service = new LowerHalfSplitService({
    bridge,
    nativeIds: new NativeWindowIds(),
    getWindows: () => [upper.window],
    async openLowerWindow() {
      known.push('11');
      return lower.window;
    },
    async moveBrowserTabs(_target, from, to) {
      moves.push([from.id, to.id]);
      await onMove();
      // Leaving must go on without the tabs.
      if (from.id === lower.window.id) throw new Error('The tabs have gone');
      return { ok: true };
    },
    log,
  });
  return { system, upper, lower, moves, service };
}

it('opens the second window and gives everything back when the device is unfolded', async () => {
  vi.useFakeTimers();
  const { system, upper, lower, moves, service } = openWorkbench();
  await service.refreshAvailability();
  expect(await service.enter(target, lower.window.page.id)).toMatchObject({
    error: 'invalid-sender',
  });
  expect(await service.enter(target, upper.window.page.id)).toEqual({ ok: true });
  expect(lower.messages).toEqual([[LOWER_HALF_SPLIT_IPC.targetChanged, target]]);
  expect(service.getState()).toEqual({ isAvailable: true, isActive: true });
  expect(upper.window.state).toBe('normal');

  const check = () => vi.advanceTimersByTimeAsync(AVAILABILITY_INTERVAL_MS);
  const unfolded = { ...folded, displays: [display(0)] };
  for (const snapshot of [unfolded, folded, unfolded]) {
    system.snapshot = snapshot;
    await check();
  }
  expect(service.getState().isActive).toBe(true);
  await check();
  expect(service.getState().isActive).toBe(false);
  expect(lower.window.isClosed).toBe(true);
  expect(upper.window.state).toBe('maximized');
  const [one, two] = [upper.window.id, lower.window.id];
  expect(moves).toEqual([
    [one, two],
    [two, one],
  ]);
  await check();
  expect(upper.messages.map(([, state]) => state)).toEqual([
    { isAvailable: true, isActive: false },
    { isAvailable: true, isActive: true },
    { isAvailable: true, isActive: false },
    { isAvailable: false, isActive: false },
  ]);
  service.stopMonitor();
});

it('accepts a new target only from the upper page and for the same conversation', async () => {
  const { upper, lower, service } = openWorkbench();
  const [upperPage, lowerPage] = [upper.window.page, lower.window.page];
  await service.enter(target, upperPage.id);
  lower.messages.length = 0;
  const refused = { ok: false, error: 'scope-changed' };
  expect(await service.updateTarget(target, lowerPage.id)).toMatchObject({
    error: 'invalid-sender',
  });
  expect(await service.updateTarget({ ...target, subChatId: 't' }, upperPage.id)).toEqual(refused);
  expect(await service.updateTarget({ ...target, tabs: 1 }, upperPage.id)).toMatchObject({
    ok: false,
  });
  lowerPage.isLoading = true;
  const tabs = ['x', 'y'].map((id) => ({ id, type: 'artifacts' }));
  for (const tab of tabs) await service.updateTarget({ ...target, tabs: [tab] }, upperPage.id);
  lower.loaded.emit();
  const latest = { ...target, tabs: [tabs[1]] };
  expect(lower.messages).toEqual([[LOWER_HALF_SPLIT_IPC.targetChanged, latest]]);
  expect(service.getTarget(lowerPage.id)).toEqual(latest);
  expect(service.getTarget(upperPage.id)).toBe(null);
  expect(await service.requestExit(999)).toBe(false);
  expect(await service.requestExit(lowerPage.id)).toBe(true);
  service.stopMonitor();
});

it('leaves everything as it was when the second window does not open', async () => {
  vi.useFakeTimers();
  const { upper, lower, service } = openWorkbench();
  lower.window.page.isLoading = true;
  const entering = service.enter(target, upper.window.page.id);
  await vi.advanceTimersByTimeAsync(READY_TIMEOUT_MS);
  expect(await entering).toEqual({ ok: false, error: 'lower-window-ready-timeout' });
  expect(lower.window.isClosed).toBe(true);
  expect(upper.window.state).toBe('maximized');
  await expect(waitWindowReady(lower.window)).rejects.toThrow('lower-window-closed');
});

it('ends quietly when the second window is closed while the tabs move to it', async () => {
  const workbench = openWorkbench({
    async onMove() {
      if (!lower.window.isClosed) await lower.window.close();
    },
  });
  const { upper, lower, service } = workbench;
  const result = await service.enter(target, upper.window.page.id);
  expect(result).toEqual({ ok: false, error: 'split-ended' });
  expect(service.getState().isActive).toBe(false);
  service.stopMonitor();
});
