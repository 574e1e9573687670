// What the application does differently on Windows. `windows.e2e.ts` runs this file with Node.js for Windows.
import assert from 'node:assert/strict';
import { fork, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { readLockOwner } from '#main/lib/system/identity-startup/instance-lock.ts';
import { copyWithoutOverwriting } from '#main/startup/entry/copy-tree.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { searchTools } from '#platform/agent-sdk/tools/search.ts';
import { skillTool } from '#platform/agent-sdk/tools/skill.ts';
import { findPlaces } from '#platform/shell/native/folders.ts';
import { InstanceLock } from '#platform/shell/native/instance-lock.ts';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { pageTextFiles } from '../scripts/page-text-files.ts';
import { npm } from '../scripts/setup.mjs';

const folder = path.resolve('Übung 1');
const call = { id: 'call', signal: new AbortController().signal, parentToolUseId: null };
const lockDirectory = path.join(folder, 'lock');

mkdirSync(path.join(folder, 'skill'), { recursive: true });
writeFileSync(path.join(folder, 'skill/SKILL.md'), 'Run …/run.mjs');

test('npm runs', () => {
  const [program = '', ...args] = npm;
  const { stdout } = spawnSync(program, [...args, '--version'], { encoding: 'utf8' });
  assert.match(stdout, /^\d+\.\d+/);
});

test('a screen of the pages loads with its texts', async () => {
  const { load } = pageTextFiles() as { load: (id: string) => string };
  const file = path.resolve('src/renderer/features/network/network-page.tsx');
  assert.match(load(`${file.replaceAll('\\', '/')}?texts=en`), /networkDiagnostics\.entryTitle/);
});

test('one instance runs at a time, and the next one after it was killed', async () => {
  const lock = new InstanceLock({ directory: lockDirectory, log });
  const owner = fork('e2e/fixtures/lock-owner.ts', [lockDirectory]);
  assert.deepEqual(await once(owner, 'message'), [true, undefined]);
  assert.equal(lock.request(), false);
  assert.equal(await lock.report({ argv: [], cwd: 'here' }), 'from here');
  owner.kill('SIGKILL');
  await once(owner, 'exit');
  assert.equal(lock.request(), true);
  assert.equal(readLockOwner(lockDirectory)?.pid, process.pid);
  lock.release();
});

test('the agent may use the paths that bash prints, and is told paths that bash understands', async () => {
  assert.equal(await resolveJudgedPath('/c/windows'), String.raw`C:\windows`);
  const skill = { name: 'own', description: '', file: path.join(folder, 'skill/SKILL.md') };
  const { content } = await skillTool([skill], new FileAccess(folder)).run({ skill: 'own' }, call);
  const inBash = `"${folder.replaceAll('\\', '/')}/skill`;
  assert.equal(content, `The files of this skill are in ${inBash}"\n\nRun ${inBash}/run.mjs"`);
});

test('a search names files as the other tools do', async () => {
  const files = new FileAccess(folder);
  await files.allow(folder);
  const [glob] = searchTools(files);
  const { content } = await glob!.run(glob!.parse({ pattern: '*.md', path: folder }), call);
  assert.equal(content, String.raw`skill\SKILL.md`);
});

test('the folder dialog offers the drives', async () => {
  const places = await findPlaces('en');
  // Wine shows the disk of Linux as a drive.
  assert.deepEqual(
    places.slice(-2).map((place) => place.path),
    ['C:\\', 'Z:\\'],
  );
});

test('a folder with an umlaut in its name can be copied', () => {
  const target = `${folder} neu`;
  mkdirSync(target);
  assert.deepEqual(copyWithoutOverwriting(path.join(folder, 'skill'), target), []);
  assert.deepEqual(readdirSync(target), ['SKILL.md']);
});
