import { win32 } from 'node:path';
import { expect, it } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { detectDmgMount } from './disk-image.ts';
import { findLowDiskVolumes } from './low-disk-volumes.ts';

const properties = `<plist><dict><key>system-entities</key><array><dict>
  <key>mount-point</key>
  <string>/Volumes/Work &amp; Play</string></dict><dict><key>dev-entry</key><string>/Volumes/USB</string>
</dict></array></dict></plist>`;

it.each([
  ['/Volumes/Work & Play/Work.app/Contents/MacOS/Work', true],
  ['/Volumes/Work & Players/Work.app/Contents/MacOS/Work', false],
  ['/Volumes/USB/Work.app/Contents/MacOS/Work', false],
  ['/private/var/folders/x/AppTranslocation/1/d/Work.app/Contents/MacOS/Work', true],
  ['/Applications/Work.app/Contents/MacOS/Work', false],
])('recognises a disk image: %s %s', async (execPath, isDmgMount) => {
  const runProgram: RunProgram = async (file, args) => {
    expect([file, ...args]).toEqual(['hdiutil', 'info', '-plist']);
    return { exitCode: 0, stdout: properties, stderr: '', timedOut: false, truncated: false };
  };
  const mac = { platform: 'darwin', isPackaged: true, execPath, runProgram, log };
  expect(await detectDmgMount(mac)).toEqual({ isDmgMount, execPath, platform: 'darwin' });
  expect((await detectDmgMount({ ...mac, platform: 'linux' })).isDmgMount).toBe(false);
  const broken = async (): Promise<never> => {
    throw new Error('no program');
  };
  const unsure = await detectDmgMount({ ...mac, runProgram: broken });
  expect(unsure.isDmgMount).toBe(execPath.includes('Translocation'));
});

it('names each volume once that is nearly full', async () => {
  const devices: Record<string, number> = { 'C:\\a': 0, 'c:\\b': 0, 'D:\\a': 4, 'E:\\a': 5 };
  const low = await findLowDiskVolumes(['C:\\a', '', 'c:\\b', 'gone', 'D:\\a', 'E:\\a'], {
    paths: { parse: (file) => win32.parse(file), resolve: (file) => file },
    async stat(file) {
      if (file === 'gone') throw new Error('ENOENT');
      return { dev: devices[file]! };
    },
    statfs: async (file) => ({ bavail: file.startsWith('D') ? 2 ** 30 : 2, bsize: 4096 }),
    log,
  });
  expect(low).toEqual([
    { volumeLabel: 'C:', availableBytes: 8192 },
    { volumeLabel: 'E:', availableBytes: 8192 },
  ]);
});
