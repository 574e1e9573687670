import { expect, it } from 'vitest';
import type { Bounds } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { FloatingSurfaceOwner } from './floating-surface-owner.ts';
import { clampBounds, type Display } from './surface-bounds.ts';
import type { SavedPosition, SurfaceWindow } from './surface-records.ts';

const laptop: Display = { id: 'laptop', workArea: { x: 0, y: 30, width: 1000, height: 770 } };
const monitor: Display = { id: 'monitor', workArea: { x: 1000, y: 0, width: 2000, height: 1200 } };
const scope = { appId: 'app', installationId: 'one' };
const worker = {
  workerId: 'w',
  role: 'main',
  generation: 1,
  processInstanceId: 'p',
  pid: 7,
  scope,
};
const surface = {
  id: 'pet',
  view: { id: 'view', resourceUri: 'ui://pet' },
  size: {
    initial: { width: 200, height: 100 },
    minimum: { width: 50, height: 50 },
    maximum: { width: 900, height: 2000 },
  },
};

function createWindow(id: number) {
  const closed = new Emitter();
  const calls: [name: string, value: unknown][] = [];
  const record = (name: string) => async (value?: unknown) => void calls.push([name, value]);
  const window = {
    page: { id },
    isClosed: false,
    onClosed: closed.on,
    setBounds: record('bounds'),
    show: record('show'),
    hide: record('hide'),
    focus: record('focus'),
    setClickThrough: record('click-through'),
    async close() {
      window.isClosed = true;
      closed.emit();
    },
  };
  return { window: window as unknown as SurfaceWindow, calls };
}

async function createOwner({ saved = {} as Record<string, SavedPosition> } = {}) {
  const activities: string[] = [];
  let finishSubmission = (): void => {};
  const state = { cursor: { x: 900, y: 700 }, releasedRoutes: 0, drag: true };
  const owner = new FloatingSurfaceOwner({
    displays: {
      getDisplayMatching: async ({ x }) => (x < 1000 ? laptop : monitor),
      getDisplayById: async (id) => [laptop, monitor].find((display) => display.id === id),
      getPrimaryDisplay: async () => laptop,
      getCursorScreenPoint: async () => state.cursor,
    },
    positions: {
      read: (key) => saved[key],
      write: (key, position) => void (saved[key] = position),
    },
    readFileDrag: () => ({ supported: true, active: state.drag, sessionId: 3 }),
    tasks: {
      validateActivity: (activityId) => void activities.push(activityId),
      submit: () => new Promise((resolve) => (finishSubmission = resolve)),
      releaseRoute: () => void (state.releasedRoutes += 1),
    },
    openPrimaryView() {},
    focusMainWindow() {},
  });
  const end = owner.prepareActivation('owner', { scope, surfaces: [surface] });
  return { owner, end, state, saved, activities, finishSubmission: () => finishSubmission() };
}

async function openPet(options?: Parameters<typeof createOwner>[0]) {
  const context = await createOwner(options);
  const { owner } = context;
  await owner.bindWorker('owner', worker);
  const { window, calls } = createWindow(5);
  const { bounds, anchor } = await owner.resolveInitialBounds('owner', surface);
  const revocations: string[] = [];
  const routeRevoke = (reason: string): void => void revocations.push(reason);
  owner.openSurface('owner', 'pet', { window, routeId: 'r', bounds, anchor, routeRevoke });
  const lastBounds = () => calls.findLast(([name]) => name === 'bounds')?.[1] as Bounds;
  return { ...context, window, calls, bounds, revocations, lastBounds, page: window.page };
}

it.each([
  [
    'inside the work area',
    { x: -50, y: 900, width: 200, height: 100 },
    undefined,
    [0, 700, 200, 100],
  ],
  [
    'as large as the work area',
    { x: 9, y: 9, width: 5000, height: 5000 },
    undefined,
    [0, 30, 1000, 770],
  ],
  [
    'at its anchor',
    { x: 950, y: 40, width: 200, height: 100 },
    { right: 0, bottom: 0 },
    [776, 40, 200, 100],
  ],
  [
    'with a distant anchor',
    { x: -190, y: 40, width: 200, height: 100 },
    { right: 500, bottom: 0 },
    [23, 40, 200, 100],
  ],
])('keeps a rectangle %s', (_where, rectangle, edges, expected) => {
  const anchor = edges && { screenX: 0, screenY: 0, ...edges };
  const { x, y, width, height } = clampBounds(rectangle, laptop.workArea, anchor);
  expect([x, y, width, height]).toEqual(expected);
});

it('opens where the user left it, or else in the corner of the primary screen', async () => {
  const { owner, saved } = await createOwner();
  const open = async () => (await owner.resolveInitialBounds('owner', surface)).bounds;
  expect(await open()).toMatchObject({ x: 776, y: 676 });
  const key = JSON.stringify(['owner', 'pet']);
  saved[key] = { displayId: 'monitor', x: 1500, y: 80 };
  expect(await open()).toMatchObject({ x: 1500, y: 80 });
  saved[key] = { displayId: 'unplugged', x: 1500, y: 80 };
  expect(await open()).toMatchObject({ x: 800, y: 80 });
  const anchor = { screenX: 1700, screenY: 300, right: 0, bottom: 999 };
  saved[key] = { displayId: 'monitor', x: 0, y: 0, anchor };
  expect(await open()).toMatchObject({ x: 1500, y: 299 });
});

it('fits the window to its content and keeps the bottom right corner', async () => {
  const { owner, page, bounds, lastBounds } = await openPet();
  await owner.setContentSize(page, { width: 10, height: 100.4 });
  expect(lastBounds()).toEqual({ x: bounds.x + 150, y: bounds.y, width: 50, height: 100 });
  await owner.setContentSize(page, { width: 5000, height: 5000 });
  expect(lastBounds()).toEqual({ x: 76, y: 30, width: 900, height: 770 });
  await expect(owner.setContentSize(page, { width: Number.NaN, height: 1 })).rejects.toThrow(
    'Floating Surface size must be finite',
  );
});

it('moves with the pointer and remembers the place', async () => {
  const { owner, page, lastBounds, saved } = await openPet();
  await owner.move(page, { deltaX: -100, deltaY: -100, isFinished: false });
  await owner.move(page, { deltaX: -200, deltaY: -200, isFinished: true });
  expect(lastBounds()).toMatchObject({ x: 576, y: 476 });
  expect(Object.values(saved)).toEqual([{ displayId: 'laptop', x: 576, y: 476 }]);
});

it('shows a surface once it is wanted and its page is ready', async () => {
  const { owner } = await createOwner();
  await owner.setVisibility('owner', worker, 'pet', true);
  const other = { ...worker, generation: 2 };
  await expect(owner.setVisibility('owner', other, 'pet', true)).rejects.toMatchObject({
    code: 'FLOATING_SURFACE_REVOKED',
  });
  await expect(owner.setVisibility('owner', worker, 'cat', true)).rejects.toThrow('not declared');
  await owner.bindWorker('owner', worker);
  await expect(owner.setVisibility('owner', worker, 'pet', true)).rejects.toMatchObject({
    code: 'FLOATING_SURFACE_UNAVAILABLE',
  });
  const { window, calls } = createWindow(1);
  const { bounds } = await owner.resolveInitialBounds('owner', surface);
  owner.openSurface('owner', 'pet', { window, routeId: 'r', bounds });
  await owner.setVisibility('owner', worker, 'pet', true);
  expect(calls).toEqual([]);
  await owner.ready(window.page);
  await owner.setVisibility('owner', worker, 'pet', false);
  expect(calls).toEqual([
    ['show', { focus: false }],
    ['hide', undefined],
  ]);
});

it('opens into a task input, which stays while a submission runs', async () => {
  const context = await openPet();
  const { owner, page, bounds, lastBounds, calls, activities, finishSubmission } = context;
  expect(await owner.getFileDragState(page)).toMatchObject({
    active: true,
    pointer: { x: 900 - bounds.x, y: 700 - bounds.y },
  });
  await owner.openTaskInput(page, { activityId: 'a' });
  expect([activities, owner.readUiContext(page).taskInputLayout?.frame]).toEqual([
    ['a'],
    { left: 0, top: 0, width: 420, height: 300 },
  ]);
  expect(lastBounds()).toEqual({ x: 556, y: 476, width: 420, height: 300 });
  expect(await owner.getFileDragState(page)).toMatchObject({ active: false });
  await owner.setContentSize(page, { width: 60, height: 60 });
  await expect(owner.openTaskInput(page, { activityId: 'a' })).rejects.toThrow('already open');

  const submission = owner.submitTask(page, { prompt: 'Tea', clientRequestId: '1' });
  await expect(owner.closeTaskInput(page)).rejects.toThrow('Task submission is in progress');
  finishSubmission();
  await submission;
  expect(await owner.closeTaskInput(page)).toEqual({ ok: true });
  expect([lastBounds(), calls.at(-1)]).toEqual([bounds, ['click-through', []]]);
});

it('authorizes only the current worker of the surface, and ends everything once', async () => {
  const { owner, end, page, window, revocations } = await openPet();
  const route = { webContentsId: 5, scope, viewId: 'view', routeId: 'r' };
  const foreign = { ...scope, installationId: 'two' };
  expect(
    [{}, { webContentsId: 6 }, { viewId: 'x' }, { routeId: 'x' }, { scope: foreign }].map(
      (change) => owner.authorizeUiRoute({ ...route, ...change }),
    ),
  ).toEqual([true, false, false, false, false]);
  await owner.bindWorker('owner', { ...worker, generation: 2 });
  expect([window.isClosed, revocations]).toEqual([true, ['revoked']]);
  await expect(owner.ready(page)).rejects.toMatchObject({ code: 'FLOATING_SURFACE_REVOKED' });
  await end();

  const failing = await openPet();
  failing.window.close = () => Promise.reject(new Error('stuck'));
  const disposal = failing.owner.dispose();
  expect(failing.owner.dispose()).toBe(disposal);
  await expect(disposal).rejects.toThrow('Floating Surface owner disposal failed');
  expect(() => failing.owner.prepareActivation('b', { scope, surfaces: [] })).toThrow(
    'FLOATING_SURFACE_REVOKED',
  );
});
