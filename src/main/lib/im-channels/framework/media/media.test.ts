import { existsSync, mkdirSync, renameSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createChannelMediaDirectory } from './channel-media.ts';
import { withDeliverableFile } from './deliverable-files.ts';
import { ChannelMediaStore } from './media-cleanup.ts';

it('deletes only files that are older than the limit', () => {
  const root = temporaryDirectory();
  const now = Date.now();
  const media = new ChannelMediaStore({ getRoot: () => root, now: () => now, log });
  const directory = createChannelMediaDirectory(root, 'wecom-bot');
  const write = (name: string, ageMs: number): void => {
    writeFileSync(path.join(directory, name), 'data');
    // Seconds as a fraction lose less than a millisecond.
    utimesSync(path.join(directory, name), now / 1000, (now - ageMs) / 1000);
  };
  write('new.png', 0);
  write('limit.png', 998);
  write('old.png', 1002);
  mkdirSync(path.join(directory, 'kept'));
  utimesSync(path.join(directory, 'kept'), 0, 0);
  createChannelMediaDirectory(root, 'slack');
  mkdirSync(path.join(root, 'not a channel', 'media'), { recursive: true });

  expect(media.getChannelMediaStats('wecom-bot')).toEqual({ fileCount: 3, totalSize: 12 });
  expect(media.cleanupAllChannelMedia(1000)).toEqual({ 'wecom-bot': 1 });
  const remaining = ['new.png', 'limit.png', 'old.png', 'kept'].map((name) =>
    existsSync(path.join(directory, name)),
  );
  expect(remaining).toEqual([true, true, false, true]);
  expect(media.getChannelMediaStats('absent')).toEqual({ fileCount: 0, totalSize: 0 });
  for (const name of ['../slack', 'a/b', '..', '']) {
    expect(() => media.cleanupChannelMedia(name)).toThrow('CHANNEL_NAME_INVALID');
  }
});

it.runIf(process.platform === 'linux')(
  'sends the file that was checked, whatever a link in its path leads to since',
  async () => {
    const root = temporaryDirectory();
    const [task, home] = [path.join(root, 'task'), path.join(root, 'home')];
    for (const folder of [task, home]) {
      mkdirSync(folder);
      writeFileSync(path.join(folder, 'a.txt'), folder);
    }
    const read = (): Promise<string> =>
      withDeliverableFile(path.join(task, 'a.txt'), (content) => {
        renameSync(task, path.join(root, 'moved'));
        symlinkSync(home, task);
        return content.text();
      });
    expect(await read()).toBe(task);
    await expect(read()).rejects.toThrow('somewhere else');
  },
);
