import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type EngineLocations,
  resolveEngineHarnessRuntimeAvailability,
} from './harness-availability.ts';

test('an engine is found in the manifest, among the packaged programs or among the installed ones', () => {
  const [bundledDirectory, installed] = [temporaryDirectory(), temporaryDirectory()];
  const check = (harness: string, more: Partial<EngineLocations> = {}): string => {
    const places = {
      platform: 'linux',
      manifestPath: undefined,
      bundledDirectory,
      searchDirectories: [installed],
    };
    const found = resolveEngineHarnessRuntimeAvailability(harness, { ...places, ...more });
    return found.available ? found.source : found.reason;
  };
  expect([check('dovri-cli'), check('codex'), check('other')]).toEqual([
    'dovri-cli-sdk',
    'artifact-missing',
    'unknown-harness',
  ]);

  mkdirSync(path.join(bundledDirectory, 'zid'));
  for (const name of ['opencode', 'opencode.exe'])
    writeFileSync(path.join(bundledDirectory, name), '');
  writeFileSync(path.join(installed, 'codex-acp'), '', { mode: 0o755 });
  expect([check('zid'), check('opencode'), check('codex')]).toEqual([
    'artifact-not-file',
    'artifact-not-executable',
    'installed-program',
  ]);
  expect(check('opencode', { platform: 'win32' })).toBe('bundled-binary');
  expect(check('codex', { searchDirectories: [path.relative('.', installed)] })).toBe(
    'artifact-missing',
  );

  const manifestPath = path.join(installed, 'manifest.json');
  writeFileSync(manifestPath, JSON.stringify({ engines: { zid: { script: 'zid.js' } } }));
  expect([check('zid', { manifestPath }), check('codex', { manifestPath })]).toEqual([
    'local-manifest',
    'installed-program',
  ]);
  writeFileSync(manifestPath, '{');
  expect(check('codex', { manifestPath })).toBe('invalid-manifest');
});
