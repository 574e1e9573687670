import { writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { eventually } from '#test/eventually.ts';
import { expect, test } from 'vitest';
import { openFile } from '../browser-operations.ts';
import { createTestBrowser, session } from '../test/test-browser.ts';

test('a local document loads with the files beside it, and links to others open in tabs', async () => {
  const world = createTestBrowser();
  const folder = path.join(world.directory, 'site');
  await mkdir(folder);
  const write = (name: string, text: string) => writeFileSync(path.join(folder, name), text);
  write('index.html', '<h1>Report</h1>');
  write('next.html', '<h1>Next</h1>');
  writeFileSync(path.join(world.directory, 'secret.html'), 'secret');
  const filePath = path.join(folder, 'index.html');
  const opened = await openFile(world.browser, { ...session, filePath }, world.window);
  const tabId = opened.ok ? opened.tabId : '';
  await world.browser.mounting.mount({ ...session, tabId }, world.window);
  const guest = world.guests.of(tabId);
  const { host, origin } = new URL(guest.address);
  const read = (address: string) => world.guests.servers.get(host)!(new Request(address));
  expect(await (await read(guest.address)).text()).toContain('Report');
  expect((await read(`${origin}/..%2fsecret.html`)).status).toBe(403);

  expect(await guest.follow(`${origin}/next.html`)).toBe(false);
  await eventually(() => world.browser.tabs.all().map((tab) => tab.localFile?.filePath)).toEqual([
    filePath,
    path.join(folder, 'next.html'),
  ]);
  expect(await guest.follow('mailto:a@b.example')).toBe(false);
  expect(world.links).toEqual([]);
});

test('a preview beside the text is closed by the page that shows it', async () => {
  const world = createTestBrowser();
  const { browser, directory, window, windows } = world;
  const filePath = path.join(directory, 'page.html');
  writeFileSync(filePath, 'Preview');
  const request = { ...session, filePath, presentation: 'inline' as const };
  const opened = await openFile(browser, request, window);
  if (!opened.ok || !('subChatId' in opened.snapshot)) throw new Error('The preview is missing');
  expect(opened.snapshot).toMatchObject({ presentation: 'inline', tabs: [{ filePath }] });
  const { subChatId } = opened.snapshot;
  const close = (from = window) =>
    browser.sessions.closeInAppBrowserSession({ subChatId }, {}, from);
  expect(close(windows[1])).toMatchObject({ code: 'session_not_owned' });
  expect(close()).toEqual({ ok: true });
  expect(browser.tabs.all()).toEqual([]);
  const text = await openFile(browser, { ...session, filePath: '/etc/passwd' }, window);
  expect(text).toMatchObject({ code: 'not_supported' });
});
