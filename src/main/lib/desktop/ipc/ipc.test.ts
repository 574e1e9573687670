import { expect, it, onTestFinished } from 'vitest';
import * as z from 'zod';
import type { Page } from '#platform/shell/api.ts';
import { createTestShell } from '#platform/shell/test-shell.ts';
import { DesktopApiIpc } from './desktop-api-ipc.ts';
import { createDesktopApiTrustRegistry, trustApplicationWindows } from './desktop-api-trust.ts';

it('trusts only the current document of a registered page', () => {
  const trust = createDesktopApiTrustRegistry();
  const page = {} as Page;
  const event = { page, address: '/index.html?view=1#/tasks', isCurrent: true };
  const beforeRegistration = trust.capture(event);
  trust.register(page, ['/index.html']);
  for (const addresses of [
    [],
    ['/other.html', 'https://example.com/index.html'],
    ['//host/a.html'],
  ]) {
    expect(() => trust.register(page, addresses)).toThrow(
      'Invalid desktopApi document registration',
    );
  }
  expect([trust.isTrusted(event), beforeRegistration()]).toEqual([true, false]);
  for (const change of [{ address: '/other.html' }, { isCurrent: false }, { page: {} as Page }]) {
    expect(trust.isTrusted({ ...event, ...change })).toBe(false);
  }

  for (const reset of [() => trust.register(page, ['/index.html']), () => trust.invalidate(page)]) {
    const isStillTrusted = trust.capture(event);
    expect(isStillTrusted()).toBe(true);
    reset();
    expect([isStillTrusted(), trust.isTrusted(event)]).toEqual([false, true]);
  }
  trust.unregister(page);
  expect(trust.isTrusted(event)).toBe(false);
});

it('serves a window from its first script on, until it shows another document', async () => {
  const html = `<head></head><script>
    const access = shell.invokeSync('desktop-api:access');
    shell.send('vadavor:log', { level: 'info', message: access });
    let syncReply;
    try { syncReply = shell.invokeSync('app:get-pending-completions') } catch (error) { syncReply = error.message }
    shell.invoke('app:get-pending-completions').catch((error) => error.code)
      .then((reply) => shell.send('done', [access, syncReply, reply]));
  </script>`;
  const testShell = createTestShell('headless', { 'index.html': html, 'other.html': html });
  onTestFinished(() => testShell.stop());
  const { app, ipc, windows } = testShell.shell;
  const trust = createDesktopApiTrustRegistry();
  const desktop = new DesktopApiIpc({ ipc: () => ipc, trust });
  const messages: string[] = [];
  const results: unknown[] = [];
  trustApplicationWindows(windows, trust);
  desktop.answerAccessProbe();
  desktop.handle('app:get-pending-completions', z.tuple([]), () => ['async']);
  desktop.handleSync('app:get-pending-completions', z.tuple([]), () => ['sync']);
  desktop.on('vadavor:log', z.tuple([z.any()]), (_from, { message }) => messages.push(message));
  ipc.on('done', (_from, result) => results.push(result));

  await app.start();
  const { page } = await windows.open({ role: 'workspace', address: '/index.html' });
  await expect.poll(() => results, { timeout: 20_000 }).toEqual([['allowed', ['sync'], ['async']]]);
  await page.load('/other.html');
  await expect
    .poll(() => results[1], { timeout: 20_000 })
    .toEqual(['denied', 'desktopApi access denied', 'DESKTOP_API_ACCESS_DENIED']);
  expect(messages).toEqual(['allowed']);
}, 60_000);
