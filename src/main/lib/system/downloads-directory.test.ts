import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { getDownloadsDirectory } from './downloads-directory.ts';

it.each([
  ['XDG_DOWNLOAD_DIR="$HOME/下载"', '/home/ann/下载'],
  ['# XDG_DOWNLOAD_DIR="/old"\nXDG_DOWNLOAD_DIR="/data/my \\"files\\""', '/data/my "files"'],
  ['XDG_DESKTOP_DIR="$HOME/桌面"', '/home/ann/Downloads'],
])('finds the downloads folder in %s', (text, expected) => {
  const configuration = temporaryDirectory();
  writeFileSync(path.join(configuration, 'user-dirs.dirs'), text);
  const system = {
    ...process,
    platform: 'linux',
    env: { XDG_CONFIG_HOME: configuration },
  } as const;
  expect(getDownloadsDirectory(system, '/home/ann')).toBe(expected);
});
