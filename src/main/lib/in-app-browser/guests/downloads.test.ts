import { writeFileSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { GuestDownload } from '#platform/shell/guests/api.ts';
import { eventually } from '#test/eventually.ts';
import { expect, test } from 'vitest';
import { createTestBrowser, session, showTab, site } from '../test/test-browser.ts';

test('a download goes to the downloads folder under a free and safe name', async () => {
  const world = createTestBrowser();
  const { tabId, guest } = await showTab(world, site);
  const folder = path.join(world.directory, 'Downloads');
  await mkdir(folder);
  writeFileSync(path.join(folder, 'passwd'), 'kept');
  const paths: (string | null)[] = [];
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
          paths.push(file);
          resolve('completed');
        }),
      cancel: () => paths.push('cancelled'),
    };
  };
  world.guests.downloads.emit(download('0', null));
  world.guests.downloads.emit(download('1', guest.id));
  const { downloads } = world.browser;
  await eventually(() => downloads.list(session)).toMatchObject([{ tabId, state: 'completed' }]);
  expect(paths).toEqual([path.join(folder, '_passwd')]);
  expect(await readFile(path.join(folder, 'passwd'), 'utf8')).toBe('kept');
});
