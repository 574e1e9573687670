import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { ShellWindow } from '#platform/shell/api.ts';
import { createTestShell, type TestShell } from '#platform/shell/test-shell.ts';
import { eventually } from '#test/eventually.ts';
import type { UiAction } from './ui-actions.ts';
import { UiControlService } from './ui-control-service.ts';
import { WindowUiControlDriver } from './window-driver.ts';

vi.setConfig({ testTimeout: 30_000, hookTimeout: 60_000 });

const page = (body: string): string => `<!doctype html><title>Tasks</title><body>${body}`;
const pages = {
  'index.html': page(`
    <span id="a">Due</span> <span id="b">date</span>
    <input id="due" type="number" aria-labelledby="a b" value="3">
    <button id="save" onclick="document.title = 'Saved ' + due.value">Save</button>
    <div role="menuitem button" tabindex="0">More</div>
    <label>City <select><option>Bern</option><option>Rome</option></select></label>
    <button id="off" disabled>Off</button> <button hidden>Hidden</button>
    <ul><li id="first">First <button>Delete</button></li></ul>
    <input type="checkbox" aria-label="Show the password" checked>`),
  'password.html': page('<input type="password" value="hunter2">'),
  'code.html': page('<textarea placeholder="请输入验证码"></textarea>'),
  'frame.html': page('<iframe srcdoc="<input type=password>"></iframe>'),
};

let shell: TestShell;
beforeAll(async () => {
  shell = createTestShell('headless', pages);
  await shell.shell.app.start();
});
afterAll(() => shell.stop());

async function control(address = '/index.html') {
  const { windows } = shell.shell;
  const window = await windows.open({ role: 'workspace', address });
  onTestFinished(() => void window.close({ force: true }));
  await eventually(() => window.page.isLoading).toBe(false);
  const state = { identity: 'ann', now: Date.now() };
  const driver = new WindowUiControlDriver({
    getWindows: () => windows.all(),
    isTrusted: (shown) => shown === window,
  });
  const service = new UiControlService({
    driver,
    identity: () => state.identity,
    now: () => state.now,
  });
  onTestFinished(() => service.dispose());
  const { session_id: session } = service.openSession('one');
  const [surface] = await service.surfaces(session, 'one');
  const surfaceId = surface!.surface_id;
  const observe = () => service.observe(session, 'one', surfaceId);
  const screenshot = (crop?: { x: number; y: number; width: number; height: number }) =>
    service.screenshot(session, 'one', { surfaceId, crop });
  return { window, service, state, session, observe, screenshot };
}

type Control = Awaited<ReturnType<typeof control>>;
type Observation = Awaited<ReturnType<Control['observe']>>;

const find = ({ elements }: Observation, name: string): string =>
  elements.find((element) => element.name === name)!.ref;

function act({ service, session }: Control, seen: Observation, action: UiAction, id?: string) {
  const request = { observation: seen.driver_ref, action, operationId: id };
  return service.act(session, 'one', request);
}

const evaluate = (window: ShellWindow, script: string) => window.page.evaluate(script);

test('lists what can be operated, with the roles and names that a screen reader gives', async () => {
  const { observe } = await control();
  const { elements, truncated } = await observe();
  expect(
    elements.map(({ role, name, box: _box, ref: _ref, ...state }) => ({ role, name, ...state })),
  ).toEqual([
    { role: 'document', name: 'Tasks' },
    { role: 'spinbutton', name: 'Due date', value: '3' },
    { role: 'button', name: 'Save' },
    { role: 'menuitem', name: 'More' },
    {
      role: 'combobox',
      name: expect.stringContaining('City'),
      value: 'Bern',
      options: ['Bern', 'Rome'],
    },
    { role: 'button', name: 'Off', disabled: true },
    { role: 'button', name: 'Delete' },
    { role: 'checkbox', name: 'Show the password', checked: true },
  ]);
  expect(truncated).toBe(false);
});

test('types, clicks and chooses in the window, each action once', async () => {
  const controlled = await control();
  const { window, observe } = controlled;
  let seen = await observe();
  const due = find(seen, 'Due date');
  expect(await act(controlled, seen, { type: 'fill', ref: due, text: '42' })).toMatchObject({
    state: 'dispatched',
    input_method: 'keyboard',
    retry_safe: false,
  });
  const save: UiAction = { type: 'click', ref: find(seen, 'Save') };
  const receipt = await act(controlled, seen, save, 'save-1');
  expect(await evaluate(window, 'document.title')).toBe('Saved 42');
  await evaluate(window, 'document.title = "Tasks"');
  expect(await act(controlled, seen, save, 'save-1')).toEqual(receipt);
  const another = act(controlled, seen, { type: 'press_key', key: 'Enter' }, 'save-1');
  await expect(another).rejects.toMatchObject({ code: 'REQUEST_ID_CONFLICT' });
  expect(await evaluate(window, 'document.title')).toBe('Tasks');

  seen = await observe();
  const city = seen.elements.find(({ role }) => role === 'combobox')!.ref;
  await act(controlled, seen, { type: 'select_option', ref: city, option: 'Rome' });
  expect(await evaluate(window, 'document.querySelector("select").value')).toBe('Rome');
  await act(controlled, seen, { type: 'press_key', key: 'Backspace', ref: due });
  expect(
    await act(controlled, seen, {
      type: 'press_key',
      key: 'Backspace',
      ref: find(seen, 'Due date'),
    }),
  ).toMatchObject({ state: 'dispatched', input_detail: 'press_key Backspace' });
  expect(await evaluate(window, 'due.value')).toBe('');
});

test.for([
  [
    'the element has become another one',
    'save.setAttribute("aria-label", "Delete all")',
    'UI_STALE_ELEMENT',
  ],
  [
    'something lies over it',
    `document.body.append(Object.assign(document.createElement('div'), {
    style: 'position: fixed; inset: 0' }))`,
    'UI_ELEMENT_COVERED',
  ],
  ['it is switched off', 'save.disabled = true', 'UI_ELEMENT_DISABLED'],
  ['it is hidden', 'save.style.opacity = 0', 'UI_ELEMENT_NOT_VISIBLE'],
] as const)('does not click when %s', async ([, change, reason]) => {
  const controlled = await control();
  const { window, observe } = controlled;
  const seen = await observe();
  await evaluate(window, change);
  const receipt = await act(controlled, seen, { type: 'click', ref: find(seen, 'Save') });
  expect(receipt).toMatchObject({ state: 'not_dispatched', reason, retry_safe: true });
  expect(await evaluate(window, 'document.title')).toBe('Tasks');
});

test('keeps a click from what moves under the pointer at the last moment', async () => {
  const controlled = await control();
  const { window, observe } = controlled;
  const seen = await observe();
  await evaluate(
    window,
    `addEventListener('mousemove', () => {
    const cover = document.createElement('button');
    cover.style = 'position: fixed; inset: 0';
    cover.onclick = () => (document.title = 'Wrong');
    document.body.append(cover);
  }, { once: true })`,
  );
  const receipt = await act(controlled, seen, { type: 'click', ref: find(seen, 'Save') });
  expect(receipt).toMatchObject({ state: 'not_dispatched', reason: 'UI_ELEMENT_COVERED' });
  expect(await evaluate(window, 'document.title')).toBe('Tasks');
});

test('refuses what was seen before the window loaded another document', async () => {
  const controlled = await control();
  const { window, observe } = controlled;
  const seen = await observe();
  const loaded = new Promise<void>((resolve) => window.page.onLoaded(resolve));
  await window.page.reload();
  await loaded;
  const receipt = await act(controlled, seen, { type: 'click', ref: find(seen, 'Save') });
  expect(receipt).toMatchObject({ state: 'not_dispatched', reason: 'UI_STALE_TARGET' });
});

test('leaves a window that the user has minimised alone', async () => {
  const controlled = await control();
  const { window, observe } = controlled;
  const seen = await observe();
  await window.setState('minimized');
  await eventually(() => window.isVisible).toBe(false);
  const actions: UiAction[] = [
    { type: 'click', ref: find(seen, 'Save') },
    { type: 'press_key', key: 'Enter' },
    {
      type: 'select_option',
      ref: seen.elements.find(({ role }) => role === 'combobox')!.ref,
      option: 'Rome',
    },
  ];
  for (const action of actions) {
    const receipt = await act(controlled, seen, action);
    expect(receipt).toMatchObject({ state: 'not_dispatched', reason: 'UI_SURFACE_NOT_VISIBLE' });
  }
});

test.for([
  ['/password.html', 'UI_SENSITIVE_SCREENSHOT'],
  ['/code.html', 'UI_SENSITIVE_SCREENSHOT'],
  ['/frame.html', 'UI_UNINSPECTED_SCREENSHOT'],
])('takes no picture of %s', async ([address, code]) => {
  const { observe, screenshot } = await control(address);
  await expect(screenshot()).rejects.toMatchObject({ code });
  expect(JSON.stringify(await observe())).not.toContain('hunter2');
});

test('takes a picture of a part of the window and says where its points lie', async () => {
  const { service, session, state, screenshot } = await control();
  const image = await screenshot({ x: 10, y: 0, width: 100, height: 50 });
  expect(image).toMatchObject({ width: 100, height: 50, consistency: 'stable' });
  expect(image.css_to_image).toMatchObject({ scale_x: 1, offset_x: -10 });
  const read = () => service.readImage(session, 'one', image.asset_id);
  expect(read()).toHaveLength(image.byte_length);
  state.now += 6 * 60_000;
  expect(read).toThrow('expired');
});

test('ends the control when its time is up, another program takes over or the user changes', async () => {
  const { service, session, state } = await control();
  const enter =
    (id: string, instance = 'one') =>
    () =>
      service.requireSession(id, instance);
  expect(enter(session, 'two')).toThrow('UI controller expired');
  state.identity = 'bob';
  expect(enter(session)).toThrow('UI controller expired');
  state.identity = 'ann';
  const { session_id: next } = service.openSession('one');
  expect(enter(session)).toThrow('UI controller expired');
  expect(enter(next)).not.toThrow();
  state.now += 31 * 60_000;
  expect(enter(next)).toThrow('UI controller expired');
});
