import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { generateDiagnosticArchive } from '../archive/zip-archive.ts';
import { listPackagedFiles, readPackagedText } from './package-reader.ts';

it('shows the text of a package, of a long file its beginning, and no bytes', async () => {
  const long = `${'ä'.repeat(1024 * 1024)}end`;
  const zipPath = path.join(temporaryDirectory(), 'package.zip');
  const entries = { 'logs/main.log': 'Started', 'long.log': long, 'crash.dmp': 'MDMP\0\x01' };
  const contents = Object.entries(entries).map(
    ([name, text]) => [name, new TextEncoder().encode(text)] as const,
  );
  writeFileSync(zipPath, await generateDiagnosticArchive(new Map(contents)));

  expect(await listPackagedFiles(zipPath)).toEqual(
    contents.map(([name, { length: size }]) => ({ name, size })),
  );
  const read = (name: string) => readPackagedText(zipPath, name);
  expect(await read('logs/main.log')).toEqual({ text: 'Started', isCut: false });
  expect(await read('long.log')).toEqual({ text: 'ä'.repeat(256 * 1024), isCut: true });
  expect(await read('crash.dmp')).toEqual({ text: null, isCut: false });
  await expect(read('other')).rejects.toThrow('FEEDBACK_PACKAGE_FILE_MISSING');
});
