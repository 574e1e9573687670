import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { chromium, type Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { findBrowser } from './browser/find.ts';
import { createTestShell, type TestShell } from './test-shell.ts';

// Browser tests are slow when many run at once.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 });

let test: TestShell;
let browser: Browser;

beforeAll(async () => {
  test = createTestShell('any-browser', { 'index.html': '<!doctype html><title>Page</title>' });
  await test.shell.app.start();
  // Start an ordinary browser without our flags, as a user would.
  browser = await chromium.launch({ executablePath: findBrowser(process.env) });
});
afterAll(async () => {
  await browser.close();
  await test.stop();
});

it('shows the pages in a browser that is not ours', async () => {
  const { app, dialogs, ipc, windows } = test.shell;
  ipc.handle('greet', (from, name) => `${from.window.role} greets ${String(name)}`);
  const window = await windows.open({ role: 'main', address: '/index.html#/start' });
  const address = app.newAddress(window);
  const context = await browser.newContext();
  const page = await context.newPage();
  await page.goto(address);
  expect(await page.evaluate(`shell.invoke('greet', 'you')`)).toBe('main greets you');
  expect(new URL(page.url()).hash).toBe('#/start');
  await page.reload();
  expect(await page.evaluate(`shell.pathOf(new File([], 'a'))`)).toBe(null);
  await window.page.load('/index.html#/next');
  await eventually(() => page.url()).toContain('#/next');

  const answer = dialogs.message(window, { text: 'Go on?', buttons: ['Yes', 'No'] });
  await page.getByRole('button', { name: 'Yes' }).click();
  expect(await answer).toBe(0);

  // Simulate a popup blocker.
  await page.evaluate(`{
    const { open } = window;
    window.open = () => void (window.open = open);
  }`);
  const opened = context.waitForEvent('page');
  const opening = app.openExternal(new URL('/index.html?outside', address).href);
  await page.getByRole('button', { name: 'Open' }).click();
  await opening;
  expect((await opened).url()).toContain('?outside');

  const stranger = await (await browser.newContext()).newPage();
  await stranger.goto(address);
  await stranger.getByText('has expired or was already used').waitFor();
});

it('takes the place of a browser that does not start', async () => {
  vi.stubEnv('CHROMIUM', '/bin/false');
  onTestFinished(() => void vi.unstubAllEnvs());
  const broken = createTestShell('window', {});
  const { app } = broken.shell;
  const started = app.start();
  // The rest of the application loads only then.
  await app.launched;
  await started;
  expect(app.mode).toBe('any-browser');
  await broken.stop();
});

it('takes the place of a browser that hangs', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers().unstubAllEnvs());
  const program = path.join(temporaryDirectory(), 'browser');
  writeFileSync(program, '#!/bin/sh\nexec sleep 600', { mode: 0o700 });
  vi.stubEnv('CHROMIUM', program);
  const hanging = createTestShell('window', {});
  const { app } = hanging.shell;
  const started = app.start();
  await app.launched;
  await vi.advanceTimersByTimeAsync(60_000);
  await started;
  expect(app.mode).toBe('any-browser');
  await hanging.stop();
});

it('keeps its addresses over restarts, so that browsers keep what pages have stored', async () => {
  const register = async (request: Request): Promise<Response> => new Response(request.url);
  const first = createTestShell('any-browser', {});
  await first.shell.app.start();
  first.shell.schemes.register('notes', register);
  const address = first.shell.schemes.toPageAddress('notes://book/');
  await first.shell.app.quit();

  const second = createTestShell('any-browser', {}, { dataDirectory: first.dataDirectory });
  await second.shell.app.start();
  second.shell.schemes.register('notes', register);
  expect(second.shell.schemes.toPageAddress('notes://book/')).toBe(address);

  // The remembered port is now taken, so the shell must fall back to another one.
  const third = createTestShell('any-browser', {}, { dataDirectory: first.dataDirectory });
  await third.shell.app.start();
  third.shell.schemes.register('notes', register);
  const elsewhere = new URL(third.shell.schemes.toPageAddress('notes://book/'));
  expect(elsewhere.hostname).toBe(new URL(address).hostname);
  expect(elsewhere.port).not.toBe(new URL(address).port);
  await Promise.all([second.stop(), third.stop()]);
});
