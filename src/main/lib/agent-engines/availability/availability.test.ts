import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type EngineLocations,
  findEngineProgram,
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

test('an engine that npm has installed on Windows is started without its batch file', () => {
  const npm = temporaryDirectory();
  const install = (name: string, target: string, command: string): string => {
    const file = path.join(npm, 'node_modules', target);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, '');
    const started = `"%dp0%\\node_modules\\${target.replaceAll('/', '\\')}"`;
    writeFileSync(path.join(npm, `${name}.cmd`), `@ECHO off\r\n${command}${started} %*\r\n`);
    return file;
  };
  const prefix = 'endLocal & goto #_undefined_# 2>NUL || title %COMSPEC% & "%_prog%"  ';
  const script = install('codex-acp', 'codex-acp/dist/index.js', prefix);
  const program = install('opencode', 'opencode-ai/bin/opencode.exe', '');
  writeFileSync(path.join(npm, 'zid.cmd'), '@ECHO off');
  const find = (engineId: string) =>
    findEngineProgram(engineId, {
      platform: 'win32',
      manifestPath: undefined,
      bundledDirectory: temporaryDirectory(),
      searchDirectories: [npm],
    });
  expect(['codex', 'opencode', 'zid'].map(find)).toEqual([
    { binaryPath: process.execPath, args: [script] },
    { binaryPath: program, args: [] },
    undefined,
  ]);
});
