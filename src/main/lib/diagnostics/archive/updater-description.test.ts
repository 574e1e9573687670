import { readFileSync } from 'node:fs';
import { strFromU8, unzipSync } from 'fflate';
import { expect, it, onTestFinished } from 'vitest';
import { cleanupDiagnosticPackage, collectDiagnosticPackage } from './archive.ts';
import { registerUpdaterDescription } from './updater-description.ts';

it('an archive says how the copy is installed and what its updater does', async () => {
  const description = { installType: { installType: 'system' }, stateType: 'error' };
  onTestFinished(registerUpdaterDescription(async () => description));
  const { zipPath } = await collectDiagnosticPackage({ description: '' });
  onTestFinished(() => cleanupDiagnosticPackage(zipPath));
  const files = unzipSync(readFileSync(zipPath));
  const read = (name: string): unknown => JSON.parse(strFromU8(files[name]!));
  expect(read('updates/state.json')).toEqual(description);
  expect(read('versions.json')).toMatchObject({ installType: 'system' });
});
