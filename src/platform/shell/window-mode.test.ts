import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { createTestShell, type TestShell } from './test-shell.ts';

vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 });

let display: ChildProcess;
let test: TestShell;

beforeAll(async () => {
  display = spawn('Xvfb', ['-displayfd', '1'], { stdio: ['ignore', 'pipe', 'ignore'] });
  const [number] = await once(display.stdout!, 'data');
  vi.stubEnv('DISPLAY', `:${String(number).trim()}`);
  test = createTestShell('window', { 'index.html': '<!doctype html><title>Page</title>' });
  await test.shell.app.start();
});
afterAll(async () => {
  await test.stop();
  display.kill();
});

it('opens windows of the application on a display, also after the last one has closed', async () => {
  const { app, windows } = test.shell;
  const allClosed = new Promise<void>((resolve) => app.onAllClosed(resolve));
  const places = [
    { x: 10, y: 20, width: 700, height: 500 },
    { x: 300, y: 200, width: 600, height: 400 },
  ];
  for (const bounds of places) {
    const window = await windows.open({ role: 'test', address: '/index.html', bounds });
    expect(await window.getBounds()).toEqual(bounds);
    const isApplication = `matchMedia('(display-mode: standalone)').matches`;
    expect(await window.page.evaluate(isApplication)).toBe(true);
  }
  expect(await test.shell.screens.all()).toMatchObject([{ isPrimary: true, scale: 1 }]);
  for (const window of windows.all()) await window.close();
  await allClosed;
  const window = await windows.open({ role: 'test', address: '/index.html' });
  await eventually(() => window.page.isLoading).toBe(false);
  expect(await window.page.evaluate('typeof shell')).toBe('object');
});

it('closes all windows when the user quits the browser itself, as ⌘Q does on macOS', async () => {
  const { app, windows } = test.shell;
  for (const address of ['/index.html?1', '/index.html?2']) {
    const window = await windows.open({ role: 'test', address });
    await eventually(() => window.page.isLoading).toBe(false);
  }
  const end = new Promise<string>((resolve) => {
    app.onAllClosed(() => resolve('closed'));
    app.onBrowserBack(() => resolve('back'));
  });
  const browser = (await app.browserProcesses()).find(({ type }) => type === 'browser')!;
  process.kill(browser.pid, 'SIGTERM');
  expect(await end).toBe('closed');
  expect(windows.all()).toEqual([]);
});
