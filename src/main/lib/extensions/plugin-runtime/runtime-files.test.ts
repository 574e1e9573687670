import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { type CatalogStageRecorder, PluginCatalogEvents } from '../plugins/catalog-events.ts';
import { findPluginPackageRoot } from '../plugins/package/package-root.ts';
import { readPluginHooks } from './read-hooks.ts';
import { detectExcludedMcpContributions, readManifest } from './runtime-manifest.ts';
import {
  normalizeRuntimePolicyPath,
  removePluginRuntimeDeclaredMcpFile,
  resolvePluginRuntimeContainedPath,
  resolveTrustedPluginRuntimePath,
} from './runtime-paths.ts';
import { writeFiles } from './test/plugin-fixture.ts';
import { digestRuntimeFiles } from './tree-digest.ts';

test("a plugin's paths stay in its folder, where only the user's own links may lead out", async () => {
  const directory = temporaryDirectory();
  const root = writeFiles(path.join(directory, 'kit'), { 'a.txt': 'a' });
  const outside = path.join(writeFiles(directory, { 'secret.txt': 's' }), 'secret.txt');
  const link = path.join(root, 'link');
  symlinkSync(outside, link);
  expect(await resolveTrustedPluginRuntimePath(root, link)).toBe(link);
  await expect(resolvePluginRuntimeContainedPath(root, link)).rejects.toThrow('escapes');
  await expect(resolveTrustedPluginRuntimePath(root, outside)).rejects.toThrow(
    `Runtime path escapes its source root: ${outside}`,
  );
  for (const declared of ['.', '', '../secret.txt', outside]) {
    await expect(removePluginRuntimeDeclaredMcpFile(root, declared)).rejects.toThrow(
      'Runtime MCP declaration escapes its source root',
    );
  }
  symlinkSync(directory, path.join(root, 'up'));
  await expect(removePluginRuntimeDeclaredMcpFile(root, 'up/secret.txt')).rejects.toThrow(
    'escapes its source root',
  );
  await expect(removePluginRuntimeDeclaredMcpFile(root, 'link')).rejects.toThrow('regular file');
  await removePluginRuntimeDeclaredMcpFile(root, { crm: {} });
  await removePluginRuntimeDeclaredMcpFile(root, 'a.txt');
  expect(existsSync(path.join(root, 'a.txt'))).toBe(false);
  expect(existsSync(outside)).toBe(true);
});

test('policy paths are relative, and ignore letter case on Windows', () => {
  const normalize = (relativePath: string, platform: NodeJS.Platform = 'linux') =>
    normalizeRuntimePolicyPath(relativePath, 'policy path', undefined, platform);
  expect(normalize('a/./B')).toBe('a/B');
  expect(normalize(String.raw`a\B`, 'win32')).toBe('a/b');
  for (const outside of ['a/../../b', '..', '', '/a']) {
    expect(() => normalize(outside)).toThrow('Runtime policy path escapes its source root');
  }
  expect(() => normalize(String.raw`C:\a`, 'win32')).toThrow('escapes its source root');
});

test('a tree digest covers names, modes and contents, and never joins two files to one', () => {
  const file = (relativePath: string, content: string, mode = 0o644) => ({
    relativePath,
    mode,
    content: Buffer.from(content),
  });
  const trees = [
    [file('a', 'b')],
    [file('a', 'b', 0o755)],
    [file('ab', '')],
    [file('a', 'b\0c\x00644\0d')],
    [file('a', 'b'), file('c', 'd')],
  ];
  expect(new Set(trees.map((tree) => digestRuntimeFiles(tree))).size).toBe(trees.length);
  expect(digestRuntimeFiles(trees[0]!, 1)).not.toBe(digestRuntimeFiles(trees[0]!));
});

test('a map keeps its order and its limit, and starts nothing after a failure', async () => {
  let running = 0;
  let most = 0;
  const double = async (item: number): Promise<number> => {
    most = Math.max(most, ++running);
    await new Promise(setImmediate);
    running -= 1;
    return item * 2;
  };
  expect(await mapWithConcurrency([1, 2, 3], 0, double)).toEqual([2, 4, 6]);
  expect(most).toBe(1);
  await mapWithConcurrency([1, 2, 3], 10, double);
  expect(most).toBe(3);
  const started = vi.fn<() => Promise<void>>(async () => Promise.reject(new Error('full')));
  await expect(mapWithConcurrency([1, 2, 3], 1, started)).rejects.toThrow('full');
  expect(started).toHaveBeenCalledTimes(1);
});

test('a manifest is read tolerantly, and its servers are reported as left out', async () => {
  const rootPath = writeFiles(temporaryDirectory(), { '.claude-plugin/plugin.json': '[]' });
  expect(await readManifest(rootPath)).toMatchObject({
    manifest: {},
    error: 'plugin.json must contain an object',
  });
  const mcpServers = { a: {}, b: {} };
  writeFiles(rootPath, { '.dovri-plugin/plugin.json': { mcpServers }, '.mcp.json': {} });
  const { manifest } = await readManifest(rootPath);
  expect(await detectExcludedMcpContributions({ pluginId: 'p', rootPath, manifest })).toEqual([
    { pluginId: 'p', kind: 'mcp', source: 'dot-mcp-json', count: 1 },
    { pluginId: 'p', kind: 'mcp', source: 'manifest', count: 2 },
  ]);
});

test('the plugin in an archive is found beside what archivers add, if there is one', async () => {
  const directory = temporaryDirectory();
  mkdirSync(path.join(directory, 'empty'));
  await expect(findPluginPackageRoot(directory)).rejects.toThrow('Missing plugin.json in zip file');
  const manifest = { '.claude-plugin/plugin.json': { name: 'kit' } };
  writeFiles(path.join(directory, '__MACOSX'), manifest);
  const pluginRoot = writeFiles(path.join(directory, 'kit'), manifest);
  expect(await findPluginPackageRoot(directory)).toMatchObject({ pluginRoot });
  writeFiles(path.join(directory, 'other'), manifest);
  await expect(findPluginPackageRoot(directory)).rejects.toThrow('Multiple plugin roots');
});

test('every subscriber hears of a change, and a failing one is only recorded', async () => {
  const { subscribe, publish } = new PluginCatalogEvents();
  const heard = vi.fn<Parameters<PluginCatalogEvents['subscribe']>[0]>();
  const unsubscribe = subscribe(() => Promise.reject(new Error('busy')));
  subscribe(heard);
  const recorder = { endStage: vi.fn<CatalogStageRecorder['endStage']>() };
  await publish('plugin-installed', [], recorder);
  expect(heard).toHaveBeenCalledWith(
    { reason: 'plugin-installed', generation: 1, mutations: [] },
    recorder,
  );
  expect(recorder.endStage).toHaveBeenCalledWith(
    'catalog_publish',
    'failure',
    expect.objectContaining({ failedCount: 1, subscriberCount: 2 }),
  );
  unsubscribe();
  await publish('plugin-removed');
  expect(heard).toHaveBeenLastCalledWith(expect.objectContaining({ generation: 2 }));
});

test('hooks are read from a file that a Windows editor has saved', async () => {
  const hooks = { Stop: [{ hooks: [{ type: 'command', command: 'bell' }] }] };
  const rootPath = writeFiles(path.join(temporaryDirectory(), 'kit'), {
    'hooks/hooks.json': `\uFEFF${JSON.stringify({ hooks })}`,
  });
  expect(await readPluginHooks({ pluginId: 'kit', rootPath, manifest: {} })).toMatchObject([
    { event: 'Stop', handler: { command: 'bell' } },
  ]);
});
