import { mkdirSync, writeFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { GuestDownload } from '#platform/shell/guests/api.ts';
import { eventually } from '#test/eventually.ts';
import { expect, test } from 'vitest';
import { createTestBrowser, session, showTab, site } from '../test/test-browser.ts';

test('a page saves one file by itself, and more only after a click', async () => {
  const world = createTestBrowser();
  const { tabId, guest } = await showTab(world, site);
  const { browser } = world;
  let count = 0;
  const start = (): void =>
    world.guests.downloads.emit({
      id: String((count += 1)),
      guestId: guest.id,
      url: site,
      fileName: 'advertisement.zip',
      onProgress: () => () => {},
      finished: new Promise(() => {}),
      saveTo: () => {},
      cancel: () => {},
    });
  const listIds = () => browser.downloads.list(session).map(({ downloadId }) => downloadId);
  start();
  start();
  expect(listIds()).toEqual(['1']);
  guest.hasUserGesture = () => true;
  start();
  guest.hasUserGesture = () => false;
  start();
  expect(listIds()).toEqual(['1', '3']);
  // The user types the address of another file.
  browser.tabs.get(tabId)!.navigationSeq += 1;
  start();
  expect(listIds()).toEqual(['1', '3', '5']);
});

test('a download goes to the downloads folder under a free and safe name', async () => {
  const world = createTestBrowser();
  const { tabId, guest } = await showTab(world, site);
  const folder = path.join(world.directory, 'Downloads');
  mkdirSync(folder);
  const other = path.join(folder, '_passwd');
  const cancelled: string[] = [];
  const download = (id: string, guestId: number | null): GuestDownload => {
    let resolve = (_state: 'completed'): void => {};
    const finished = new Promise<'completed'>((settle) => (resolve = settle));
    return {
      id,
      guestId,
      url: site,
      fileName: '../passwd',
      onProgress: () => () => {},
      finished,
      saveTo: (target) =>
        void Promise.resolve(target).then((file) => {
          // Another program saves a file while this one is received.
          writeFileSync(other, 'kept');
          writeFileSync(file!, 'received');
          resolve('completed');
        }),
      cancel: () => void cancelled.push(id),
    };
  };
  world.guests.downloads.emit(download('0', null));
  world.guests.downloads.emit(download('1', guest.id));
  const { downloads } = world.browser;
  const filePath = `${other} (2)`;
  await eventually(() => downloads.list(session)).toMatchObject([
    { tabId, state: 'completed', filePath },
  ]);
  expect(cancelled).toEqual([]);
  expect(await readdir(folder)).toEqual(['_passwd', '_passwd (2)']);
  expect(await readFile(other, 'utf8')).toBe('kept');
  expect(await readFile(filePath, 'utf8')).toBe('received');
});
