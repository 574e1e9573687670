import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import type { ShellWindow, WindowOptions } from './api.ts';
import { createTestShell, type TestShell } from './test-shell.ts';
import { startDesktop, type TestDesktop } from './test/desktop.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const page = (title: string): string =>
  `<!doctype html><title>${title}</title><body style="margin:0"><textarea autofocus></textarea>
  <script>var clicks = 0; onclick = () => clicks++;</script>`;
const other = 'Other program';

let desktop: TestDesktop;
let test: TestShell;
let main: ShellWindow;

async function open(options: WindowOptions): Promise<ShellWindow> {
  const window = await test.shell.windows.open(options);
  await eventually(() => window.page.isLoading).toBe(false);
  return window;
}

/** Returns the X11 properties of the window with this title. */
async function readProperties(title: string): Promise<string> {
  const [id = ''] = (await desktop.run('xdotool', 'search', '--name', `^${title}$`)).split('\n');
  return desktop.run('xprop', '-id', id, '_NET_WM_STATE', '_NET_FRAME_EXTENTS');
}

beforeAll(async () => {
  desktop = await startDesktop();
  for (const [name, value] of Object.entries(desktop.environment)) vi.stubEnv(name, value);
  test = createTestShell('window', {
    'index.html': page('Main'),
    'panel.html': page('Panel'),
    'framed.html': `<!doctype html><title>Framed</title><iframe sandbox srcdoc="Text"></iframe>`,
  });
  await test.shell.app.start();
});
afterAll(async () => {
  await test.stop();
  await desktop.stop();
});

it('shows a prepared panel over another program and gives the focus back', async () => {
  const bounds = { x: 10, y: 60, width: 800, height: 600 };
  main = await open({ role: 'main', address: '/index.html', bounds });
  await desktop.openOtherProgram();
  const place = { x: 300, y: 200, width: 400, height: 160 };
  const options = { role: 'panel', address: '/panel.html', style: 'panel', bounds: place } as const;
  const panel = await open({ ...options, isHidden: true });
  expect(await desktop.focusedWindow()).toBe(other);
  expect([panel.isVisible, panel.isFocused, panel.isHidden]).toEqual([false, false, true]);

  for (let round = 0; round < 2; round++) {
    await panel.show();
    await eventually(() => panel.isFocused).toBe(true);
    await desktop.run('xdotool', 'type', 'ab');
    await eventually(() => panel.page.evaluate('document.querySelector("textarea").value')).toBe(
      'ab'.repeat(round + 1),
    );
    expect(panel.isVisible).toBe(true);
    expect(await panel.getBounds()).toEqual(place);
    expect(await readProperties('Panel')).toMatch(/SKIP_TASKBAR.*ABOVE[^]*= 0, 0, 0, 0/);
    await panel.hide();
    await eventually(() => desktop.focusedWindow()).toBe(other);
    expect([panel.isVisible, panel.isFocused]).toEqual([false, false]);
  }

  await panel.show({ focus: false });
  await eventually(() =>
    desktop.run('xdotool', 'search', '--onlyvisible', '--name', '^Panel$'),
  ).toMatch(/\d/);
  expect(await desktop.focusedWindow()).toBe(other);
  await panel.close();
});

it('lets clicks through a panel, except in the given parts', async () => {
  const bounds = { x: 100, y: 300, width: 200, height: 200 };
  const panel = await open({ role: 'panel', address: '/panel.html', style: 'panel', bounds });
  const clickAt = (x: number, y: number): Promise<string> =>
    desktop.run('xdotool', 'mousemove', String(bounds.x + x), String(bounds.y + y), 'click', '1');
  const clicks = (): Promise<unknown[]> =>
    Promise.all([main.page.evaluate('clicks'), panel.page.evaluate('clicks')]);

  expect(await panel.setClickThrough([{ x: 0, y: 0, width: 50, height: 50 }])).toBe(true);
  await clickAt(150, 150);
  await eventually(clicks).toEqual([1, 0]);
  await clickAt(20, 20);
  await eventually(clicks).toEqual([1, 1]);
  await panel.setClickThrough(null);
  await clickAt(150, 150);
  await eventually(clicks).toEqual([1, 2]);
  const pointer = { x: bounds.x + 150, y: bounds.y + 150 };
  expect(await test.shell.screens.pointer()).toEqual(pointer);
  await panel.close();
});

it('knows whether it is in front while an inner frame has the focus', async () => {
  const bounds = { x: 100, y: 100, width: 500, height: 300 };
  const window = await open({ role: 'framed', address: '/framed.html', bounds });
  const top = (await window.page.evaluate('outerHeight - innerHeight')) as number;
  await eventually(async () => {
    await desktop.run('xdotool', 'mousemove', '150', String(150 + top), 'click', '1');
    return window.page.evaluate('document.activeElement.tagName');
  }).toBe('IFRAME');
  await eventually(() => window.isFocused).toBe(true);
  expect(await desktop.focusedWindow()).toBe('Framed');
  await desktop.openOtherProgram();
  await eventually(() => window.isFocused).toBe(false);
  await window.focus();
  await eventually(() => desktop.focusedWindow()).toBe('Framed');
  await eventually(() => window.isFocused).toBe(true);
  await window.close();
});

it('asks for attention, hides an ordinary window and brings it back to the front', async () => {
  await desktop.openOtherProgram();
  const states = (): Promise<string> => readProperties('Main');
  await main.flash(true);
  await eventually(states).toContain('DEMANDS_ATTENTION');
  await main.flash(false);
  await eventually(states).not.toContain('DEMANDS_ATTENTION');
  await main.setState('maximized');
  await eventually(() => main.getState()).toBe('maximized');
  await main.hide();
  await eventually(() =>
    desktop.run('xdotool', 'search', '--onlyvisible', '--name', '^Main$').catch(() => ''),
  ).toBe('');
  expect(await main.getState()).toBe('maximized');
  await main.focus();
  await eventually(() => desktop.focusedWindow()).toBe('Main');
  expect(main.isHidden).toBe(false);
  await eventually(states).toContain('MAXIMIZED_VERT');
  await main.setState('normal');

  const prepared = await open({ role: 'second', address: '/panel.html', isHidden: true });
  await prepared.show();
  await eventually(() => prepared.isFocused).toBe(true);
  // The window manager has drawn its frame.
  expect(await readProperties('Panel')).toMatch(/FRAME_EXTENTS.*= [1-9]/);
  await prepared.close();
});

it('keeps a panel hidden when the browser has crashed and comes back', async () => {
  const panel = await open({
    role: 'panel',
    address: '/panel.html',
    style: 'panel',
    isHidden: true,
  });
  const [id = ''] = (await desktop.run('xdotool', 'search', '--name', '^Main$')).split('\n');
  const browser = Number(await desktop.run('xdotool', 'getwindowpid', id));
  const back = new Promise<void>((resolve) => test.shell.app.onBrowserBack(resolve));
  process.kill(browser, 'SIGKILL');
  await back;
  await eventually(() => panel.page.isLoading).toBe(false);
  const isShown = (): Promise<boolean> =>
    desktop.run('xdotool', 'search', '--onlyvisible', '--name', '^Panel$').then(
      () => true,
      () => false,
    );
  expect(await isShown()).toBe(false);
  await panel.show();
  await eventually(() => panel.isFocused).toBe(true);
  expect(await isShown()).toBe(true);
  await panel.close();
});

it('reports that the last window has closed while only a panel is left', async () => {
  const panel = await open({
    role: 'panel',
    address: '/panel.html',
    style: 'panel',
    isHidden: true,
  });
  const allClosed = vi.fn<() => void>();
  test.shell.app.onAllClosed(allClosed);
  await main.close();
  expect(allClosed).toHaveBeenCalledOnce();
  expect(panel.isClosed).toBe(false);
});
