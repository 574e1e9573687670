import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildApplication } from './build-application.ts';
import { common, output } from './build-options.ts';

it('leaves the scripts for macOS as they are', async () => {
  const directory = temporaryDirectory();
  const entry = 'src/main/lib/files/applications/mac-provider.ts';
  const options = { external: common.external, overrides: '{}', common, output };
  await buildApplication(entry, directory, options);
  // "import" is a function of macOS's script language here, and no import of a module.
  const call = "ObjC.import('AppKit')";
  expect(readFileSync(entry, 'utf8')).toContain(call);
  expect(readFileSync(path.join(directory, 'application.code'), 'latin1')).toContain(call);
});
