import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { copyFileReference } from './file-clipboard.ts';

test.each([
  ['linux', 'a.txt', 'CAPABILITY_UNAVAILABLE'],
  ['darwin', 'gone.txt', 'FILE_NOT_FOUND'],
  ['win32', 'a.txt', 'FILE_OPERATION_FAILED'],
])('on %s, copying %s fails with %s', async (platform, name, code) => {
  const folder = temporaryDirectory();
  writeFileSync(path.join(folder, 'a.txt'), '');
  const copying = copyFileReference(async () => path.join(folder, name), undefined, {
    platform: platform as NodeJS.Platform,
    runProgram: () => runProgram('false', []),
  });
  await expect(copying).rejects.toMatchObject({ code });
});
