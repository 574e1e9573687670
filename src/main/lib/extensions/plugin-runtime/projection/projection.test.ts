import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { compilePluginCommand } from '../plugin-commands.ts';
import { renderPluginRuntimeSkillBindings } from '../skill-bindings.ts';
import { createSources } from '../sources.ts';
import {
  projectedSkillsPluginRuntimeStrategy,
  resolveHarnessPluginRuntimeRequirements,
  vudivadazNativePluginRuntimeStrategy,
} from '../strategies/strategies.ts';
import { skillText, writeFiles } from '../test/plugin-fixture.ts';
import { reserveProjectedSkillDirectory, rewriteProjectedSkillName } from './projected-skills.ts';
import { cleanupStaleBuildArtifacts, readProjectionManifest } from './projection-files.ts';
import { PluginProjectionStore } from './projection-store.ts';
import { acquirePluginRuntimeSnapshotLease } from './snapshot-lease.ts';

const snapshot = {
  snapshotId: 's',
  plugins: [],
  skills: [],
  agents: [],
  hooks: [],
  excludedMcp: [],
  errorCount: 0,
};

test('skills that want the same name get different folders', async () => {
  const temporarySkillsDir = temporaryDirectory();
  const occupiedRuntimeNames = new Set<string>();
  const name = 'a'.repeat(64);
  const reserve = (skillId: string) =>
    reserveProjectedSkillDirectory({
      requestedRuntimeName: name,
      skillId,
      occupiedRuntimeNames,
      temporarySkillsDir,
    });
  expect((await reserve('one')).runtimeName).toBe(name);
  occupiedRuntimeNames.clear();
  const { runtimeName, targetSkillDir } = await reserve('two');
  expect(runtimeName).toMatch(/^a{51}-[0-9a-f]{12}$/);
  await expect(reserve('two')).rejects.toThrow('collision cannot be resolved: two');
  const file = path.join(targetSkillDir, 'SKILL.md');
  writeFileSync(file, '\uFEFF---\nname: x\nlicense: MIT\n---\nBody', 'utf16le');
  await rewriteProjectedSkillName(targetSkillDir, 'new');
  const text = readFileSync(file, 'utf8');
  expect(text).toBe('---\nname: new\nlicense: MIT\n---\nBody');
});

test('a projection is built once, verified, and rebuilt if it is damaged', async () => {
  const directory = temporaryDirectory();
  const source = writeFiles(path.join(directory, 'letters'), { 'SKILL.md': skillText('l', 'x') });
  const root = path.join(directory, 'projections');
  const store = new PluginProjectionStore(root, 'scope');
  const skills = [{ skillId: 'id', runtimeName: 'kit-letters', directory: source }];
  const request = { projectionId: 'p', snapshotId: 's', skills, baseSkills: [] };
  const [one, two] = await Promise.all([store.ensure(request), store.ensure(request)]);
  expect(one).toEqual(two);
  expect(one.runtimeSkillNames).toEqual({ id: 'kit-letters' });
  expect(existsSync(one.isolatedBaseSkillsDir!)).toBe(true);
  expect(await readProjectionManifest(one.rootDir, 'other')).toBeUndefined();
  const manifest = JSON.parse(readFileSync(path.join(one.rootDir, '.complete'), 'utf8')) as object;
  for (const damage of [{ schemaVersion: 1 }, { runtimeSkillNames: { id: 'Kit' } }]) {
    writeFiles(one.rootDir, { '.complete': { ...manifest, ...damage } });
    expect(await readProjectionManifest(one.rootDir)).toBeUndefined();
  }
  expect((await store.ensure(request)).state).toBe('ready');
  expect(await readProjectionManifest(one.rootDir, 'scope')).toMatchObject(manifest);

  utimesSync(one.rootDir, 0, 0);
  const lease = acquirePluginRuntimeSnapshotLease({ projection: one, snapshotId: 's' });
  await store.prune();
  expect(existsSync(one.rootDir)).toBe(true);
  await lease.release();
  await store.prune();
  expect(existsSync(one.rootDir)).toBe(false);
});

test("a clean-up removes old builds, but not those of another scope or without an owner's name", async () => {
  const root = temporaryDirectory();
  const builds = {
    mine: '.projection-aaaaaa',
    other: '.projection-bbbbbb',
    none: '.projection-cccccc',
  };
  writeFiles(path.join(root, builds.mine), { '.owner.json': { scopeDigest: 'mine' } });
  writeFiles(path.join(root, builds.other), { '.owner.json': { scopeDigest: 'other' } });
  mkdirSync(path.join(root, builds.none));
  mkdirSync(path.join(root, '.locks/a.lock'), { recursive: true });
  for (const name of [...Object.values(builds), '.locks/a.lock']) {
    utimesSync(path.join(root, name), 0, 0);
  }
  const cleanUp = async (scope?: string) =>
    cleanupStaleBuildArtifacts(root, await readdir(root, { withFileTypes: true }), scope);
  await cleanUp('mine');
  expect((await readdir(root)).toSorted()).toEqual(['.locks', builds.other, builds.none]);
  expect(await readdir(path.join(root, '.locks'))).toEqual(['a.lock']);
  await cleanUp();
  expect(await readdir(root)).toEqual(['.locks']);
  expect(await readdir(path.join(root, '.locks'))).toEqual([]);
});

test('every lease tells of its end once', async () => {
  const onReleased = vi.fn<() => void>();
  const lease = acquirePluginRuntimeSnapshotLease({ scopeId: 'p', snapshotId: 's', onReleased });
  const retained = lease.retain();
  await lease.release();
  await lease.release();
  expect(onReleased).toHaveBeenCalledTimes(1);
  expect(() => lease.retain()).toThrow('Cannot retain a released Plugin Runtime snapshot lease');
  await retained.release();
  expect(onReleased).toHaveBeenCalledTimes(2);
  expect(() => acquirePluginRuntimeSnapshotLease({ snapshotId: 's' })).toThrow(
    'requires a projection',
  );
});

test('only a whole text that names a command is expanded', () => {
  const command = (commandId: string, routeName: string) => ({
    commandId,
    routeName,
    pluginId: 'kit',
    description: '',
    template: 'Do $ARGUMENTS',
  });
  const plugin = { commands: [command('1', 'kit:review'), command('2', 'kit:sub:cmd')] };
  const expand = (text: string, binding?: { commandId: string; routeName: string }) =>
    compilePluginCommand(text, plugin, binding)?.prompt;
  expect(expand('/kit:review  fix\nthe login page ')).toBe('Do fix\nthe login page');
  expect(expand('/kit:sub:cmd x')).toBe('Do x');
  for (const text of ['/kit', 'kit:review x', 'See /kit:review', '/kit:other x']) {
    expect(expand(text)).toBeUndefined();
  }
  expect(expand('/kit:review x', { commandId: '1', routeName: 'kit:review' })).toBe('Do x');
  expect(expand('/kit:review x', { commandId: '1', routeName: 'kit:old' })).toBeUndefined();
  expect(expand('/kit:review x', { commandId: '2', routeName: 'kit:review' })).toBeUndefined();
});

test('each harness is prepared as it needs', () => {
  const snapshotLease = acquirePluginRuntimeSnapshotLease({ scopeId: 'p', snapshotId: 's' });
  const input = { snapshot, snapshotLease };
  expect(() =>
    projectedSkillsPluginRuntimeStrategy.prepare({ ...input, harness: 'codex' }),
  ).toThrow('Canonical Plugin Runtime projection is required for codex');
  const nuvik = vudivadazNativePluginRuntimeStrategy.prepare({ ...input, harness: 'vudivadaz' });
  expect(nuvik.signature).toMatch(/:no-plugins:legacy-skill-catalog$/);
  expect(resolveHarnessPluginRuntimeRequirements('opencode')).toEqual({
    usesCanonicalProjection: true,
    usesNativeSkillDirectoryScope: false,
  });

  const rendered = renderPluginRuntimeSkillBindings([{ id: 'a', runtimeName: 'b' }], () => 'c');
  expect(rendered.split('\n')[1]).toBe('{"id":"a","runtimeName":"c"}');
  expect(renderPluginRuntimeSkillBindings([], () => undefined)).toBe('');
  expect(() =>
    renderPluginRuntimeSkillBindings([{ id: 'a', runtimeName: 'b' }], () => undefined),
  ).toThrow('Skill runtime binding is unavailable: a');
});

test('a folder that is named twice is read once, as it was described last', () => {
  const sources = createSources({
    installedPluginPaths: ['/me/plugins-custom/a', '/me/plugins/b', '/me/extensions/plugins/c'],
    cliSkillPluginPaths: ['/cli'],
    componentPluginPaths: ['/me/plugins/b/'],
    ordinarySkillPluginPaths: ['/me/plugins/b'],
  });
  expect(sources).toEqual([
    { rootPath: '/me/plugins-custom/a', source: 'custom' },
    { rootPath: '/me/plugins/b/', source: 'component', ordinarySkillEntryOnly: true },
    { rootPath: '/me/extensions/plugins/c', source: 'enterprise' },
    { rootPath: '/cli', source: 'cli-connector' },
  ]);
});
