import { expect, it, onTestFinished, vi } from 'vitest';
import type { ShellWindow, WindowState } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { WindowActivation } from './bring-to-front.ts';
import { type CloseWindowAction, ClosePolicy } from './close-policy.ts';
import { observeViewEventOwner } from './view-event-owner.ts';

function createWindow(role = 'workspace') {
  const focusChanged = new Emitter<boolean>();
  const loaded = new Emitter();
  const closing: (() => boolean | Promise<boolean>)[] = [];
  const calls: string[] = [];
  let state: WindowState = 'normal';
  const record = (name: string) => async (value?: boolean) => {
    calls.push(value === undefined ? name : `${name} ${String(value)}`);
    return true;
  };
  const window = {
    role,
    isPanel: role === 'panel',
    isClosed: false,
    isFocused: false,
    isHidden: false,
    isAlwaysOnTop: false,
    show: record('show'),
    hide: record('hide'),
    flash: record('flash'),
    setAlwaysOnTop: record('on top'),
    getState: async () => state,
    setState: async (next: WindowState) => void (state = next),
    onFocusChanged: focusChanged.on,
    onClosing: (handler: () => boolean) => closing.push(handler),
    onClosed: () => () => {},
    page: {
      async reload() {
        calls.push('reload');
        setImmediate(() => {
          calls.push('loaded');
          loaded.emit();
        });
      },
      onLoaded: loaded.on,
    },
  };
  const mayClose = (): unknown => closing[0]!();
  return { window: window as unknown as ShellWindow, state: window, calls, mayClose, focusChanged };
}

it('flashes the taskbar entry on Windows while the system refuses the focus', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { window, calls, focusChanged } = createWindow();
  const activation = new WindowActivation({ getWindows: () => [window], platform: 'win32', log });
  activation.bringToFront();
  vi.runAllTimers();
  focusChanged.emit(true);
  expect(calls).toEqual([
    'on top true',
    'show',
    'on top false',
    'show',
    'flash true',
    'flash false',
  ]);
});

it('repeats the activation until the window has the focus, and leaves a closed or minimised one alone', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { window, state, calls } = createWindow();
  const kept: ShellWindow[] = [];
  const { bringToFront, markWindowMinimizeRequested } = new WindowActivation({
    getWindows: () => [window],
    cancelHide: (hiding) => kept.push(hiding),
    platform: 'linux',
    log,
  });
  bringToFront(window, { retry: true });
  vi.advanceTimersToNextTimer();
  state.isFocused = true;
  vi.runAllTimers();
  expect([calls, kept]).toEqual([['show', 'show'], [window]]);
  bringToFront(window, { retry: true });
  Object.assign(state, { isClosed: true, isFocused: false });
  vi.runAllTimers();
  expect(calls).toHaveLength(3);
  Object.assign(state, { isClosed: false });
  bringToFront(window, { retry: true });
  markWindowMinimizeRequested(window);
  vi.runAllTimers();
  expect(calls).toHaveLength(4);
});

const askedFor = { keep: 0, quit: 1, cancel: 2 };
const noBackgroundWork = { find: async () => undefined, stopTasks: async () => {} };

it.each<{
  name: string;
  hasTray?: boolean;
  action?: CloseWindowAction;
  answer?: keyof typeof askedFor;
  isQuitting?: boolean;
  running?: number;
  others?: string[];
  expected: [mayClose: boolean, isHidden: boolean];
}>([
  { name: 'without a tray', expected: [true, false] },
  { name: 'while a task runs', running: 1, answer: 'cancel', expected: [false, false] },
  { name: 'while a task runs, confirmed', running: 1, answer: 'quit', expected: [true, false] },
  { name: 'to the tray', hasTray: true, action: 'minimize', expected: [false, true] },
  { name: 'to the tray, asked', hasTray: true, answer: 'keep', expected: [false, true] },
  { name: 'with a tray, asked to quit', hasTray: true, answer: 'quit', expected: [true, false] },
  { name: 'with a tray, set to quit', hasTray: true, action: 'quit', expected: [true, false] },
  { name: 'for a quit', hasTray: true, isQuitting: true, expected: [true, false] },
  {
    name: 'beside a panel',
    hasTray: true,
    action: 'minimize',
    others: ['panel'],
    expected: [false, true],
  },
  { name: 'beside another window', hasTray: true, others: ['workspace'], expected: [true, false] },
  {
    name: 'beside the window of a file',
    hasTray: true,
    action: 'minimize',
    others: ['preview'],
    expected: [false, true],
  },
])('closes the main window $name', async (options) => {
  const { hasTray = false, action = 'ask', answer, others = [] } = options;
  const { window, calls, mayClose } = createWindow();
  const windows = [window, ...others.map((role) => createWindow(role).window)];
  const policy = new ClosePolicy({
    windows: { all: () => windows, onOpened: () => () => {} },
    dialogs: {
      message: async () => {
        if (!answer) throw new Error('Nothing was to be asked');
        return askedFor[answer];
      },
    },
    isQuitting: () => options.isQuitting ?? false,
    readAction: () => action,
    countRunningTasks: async () => options.running ?? 0,
    background: noBackgroundWork,
    log: { ...log, warn: (text) => expect.fail(text) },
  });
  policy.isTrayShown = () => hasTray;
  policy.watch();
  expect([await mayClose(), calls.includes('hide')]).toEqual(options.expected);
  // Who quits from the tray may have minimised the window that asks.
  expect(calls.includes('show')).toBe(options.running !== undefined);
});

it.each([
  { work: 'tasks', running: 0, answer: 0, mayClose: false, isStopped: false },
  { work: 'tasks', running: 1, answer: 1, mayClose: true, isStopped: false },
  { work: 'tasks', running: 0, answer: 2, mayClose: true, isStopped: true },
  { work: 'schedules', running: 0, answer: 1, mayClose: true, isStopped: false },
] as const)('says that $work go on after a quit (answer $answer)', async (row) => {
  const { window, mayClose } = createWindow();
  const stopTasks = vi.fn<() => Promise<void>>();
  let asked = '';
  const policy = new ClosePolicy({
    windows: { all: () => [window], onOpened: () => () => {} },
    dialogs: {
      async message(_window, { text, detail, buttons }) {
        asked = [text, detail, ...buttons].join(' ');
        return row.answer;
      },
    },
    isQuitting: () => true,
    readAction: () => 'ask',
    countRunningTasks: async () => row.running,
    background: { find: async () => row.work, stopTasks },
    log,
  });
  policy.watch();
  expect(await mayClose()).toBe(row.mayClose);
  expect(asked).toContain('go on after you quit');
  expect(asked.includes('Stop them')).toBe(row.work === 'tasks');
  expect(stopTasks).toHaveBeenCalledTimes(Number(row.isStopped));
});

it.each([
  { name: 'hides', isAskedFor: false },
  { name: 'stays if the user asks for it meanwhile', isAskedFor: true },
])('leaves full screen before the main window $name', async ({ isAskedFor }) => {
  const { window, state, calls, mayClose } = createWindow();
  await window.setState('fullscreen');
  const policy = new ClosePolicy({
    windows: { all: () => [window], onOpened: () => () => {} },
    dialogs: { message: async () => expect.fail('Nothing was to be asked') },
    isQuitting: () => false,
    readAction: () => 'minimize',
    countRunningTasks: async () => 0,
    background: noBackgroundWork,
    log,
  });
  policy.isTrayShown = () => true;
  policy.watch();
  state.setState = async (next) => {
    calls.push(next);
    if (isAskedFor) policy.cancelHide(window);
  };
  expect(await mayClose()).toBe(false);
  expect(calls).toEqual(isAskedFor ? ['normal'] : ['normal', 'hide']);
});

it('ends an app view with its page or its own frame, once', () => {
  const [closed, crashed, navigated] = [new Emitter(), new Emitter(), new Emitter()];
  const frames = new Emitter<{ previousAddress: string; address: string }>();
  const ends: string[] = [];
  observeViewEventOwner(
    {
      isClosed: false,
      onClosed: closed.on,
      page: { onCrashed: crashed.on, onNavigated: navigated.on, onFrameNavigated: frames.on },
    },
    ({ type }) => ends.push(type),
    'route-1',
  );
  const leave = (routeId: string): void => {
    const previousAddress = `nkapp://app.example/main/index.html?nk_routeId=${routeId}`;
    frames.emit({ previousAddress, address: 'about:blank' });
  };
  leave('route-2');
  expect(ends).toEqual([]);
  leave('route-1');
  crashed.emit();
  closed.emit();
  expect(ends).toEqual(['navigation']);
});
