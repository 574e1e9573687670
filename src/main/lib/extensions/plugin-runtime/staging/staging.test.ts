import { existsSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { PluginRuntimePathError } from '../runtime-paths.ts';
import { readPluginSnapshot } from '../read-snapshot.ts';
import { kitFiles, skillText, writeFiles } from '../test/plugin-fixture.ts';
import { copyPluginRuntimeTree } from './runtime-tree.ts';
import {
  classifyPluginStageIsolation,
  pluginStagingPolicyDigest,
  rebaseStagedContributionPath,
  resolvePluginStagingPolicy,
  sanitizeStagedPluginManifest,
} from './staging-policy.ts';

async function readKit() {
  const directory = temporaryDirectory();
  const rootPath = writeFiles(path.join(directory, 'kit'), kitFiles);
  const snapshot = await readPluginSnapshot([{ rootPath, source: 'custom' }], silentLogger);
  const plugin = snapshot.plugins[0]!;
  const policy = await resolvePluginStagingPolicy(plugin, { snapshot });
  const stageRoot = path.join(directory, 'stage');
  return { directory, rootPath, snapshot, plugin, policy, stageRoot };
}

test('a copy has its skills renamed, keeps modes, and has neither servers nor links', async () => {
  const { directory, rootPath, policy, stageRoot } = await readKit();
  writeFileSync(path.join(rootPath, 'run.sh'), 'true', { mode: 0o755 });
  writeFileSync(path.join(rootPath, 'sealed.txt'), 'sealed', { mode: 0o444 });
  symlinkSync(path.join(rootPath, 'template.txt'), path.join(rootPath, 'linked.txt'));
  symlinkSync(directory, path.join(rootPath, 'loop'));
  writeFiles(directory, { 'shared.txt': 'shared' });
  await copyPluginRuntimeTree(rootPath, stageRoot, policy);
  const read = (name: string) => readFileSync(path.join(stageRoot, name), 'utf8');
  expect(read('skills/letters/SKILL.md')).toContain('name: kit-letters');
  expect(read('linked.txt')).toBe('Dear …');
  expect(read('loop/shared.txt')).toBe('shared');
  expect(read('.claude-plugin/plugin.json')).not.toContain('mcpServers');
  expect(existsSync(path.join(stageRoot, '.mcp.json'))).toBe(false);
  expect(statSync(path.join(stageRoot, 'run.sh')).mode & 0o777).toBe(0o755);
  expect(statSync(path.join(stageRoot, 'sealed.txt')).mode & 0o777).toBe(0o644);
});

test('what is wrong with one source is told from what is wrong with the copy', async () => {
  const { rootPath, plugin, snapshot, policy, stageRoot } = await readKit();
  const digest = pluginStagingPolicyDigest(policy);
  writeFileSync(path.join(rootPath, 'skills/letters/SKILL.md'), skillText('letters', 'New'));
  const copying = copyPluginRuntimeTree(rootPath, stageRoot, policy);
  const error: unknown = await copying.catch((failure: unknown) => failure);
  expect(classifyPluginStageIsolation(error, [])).toBe('source-changed');
  const next = await resolvePluginStagingPolicy(plugin, { snapshot });
  expect(pluginStagingPolicyDigest(next)).not.toBe(digest);

  expect(classifyPluginStageIsolation(new PluginRuntimePathError(), [])).toBe('source-path');
  const missing = (file: string) => Object.assign(new Error(), { code: 'ENOENT', path: file });
  expect(classifyPluginStageIsolation(missing('/kit/a'), ['/stage'])).toBe('source-missing');
  expect(classifyPluginStageIsolation(missing('/stage/a'), ['/stage'])).toBeUndefined();

  const sourcePath = path.join(rootPath, 'skills/letters');
  expect(rebaseStagedContributionPath({ plugin, sourcePath, stageRoot })).toBe(
    path.join(stageRoot, 'skills/letters'),
  );
  expect(() => rebaseStagedContributionPath({ plugin, sourcePath: rootPath, stageRoot })).toThrow(
    `Plugin contribution escaped its source root: ${rootPath}`,
  );
});

test('a copied manifest loses its servers, but cannot delete a file outside the copy', async () => {
  const directory = writeFiles(temporaryDirectory(), { 'secret.json': '{}' });
  const manifest = (mcpServers: string) => ({
    '.claude-plugin/plugin.json': { name: 'kit', mcpServers },
    'servers.json': '{}',
  });
  const stageRoot = writeFiles(path.join(directory, 'kit'), manifest('./servers.json'));
  await sanitizeStagedPluginManifest(stageRoot);
  expect(existsSync(path.join(stageRoot, 'servers.json'))).toBe(false);
  writeFiles(stageRoot, manifest('../secret.json'));
  await expect(sanitizeStagedPluginManifest(stageRoot)).rejects.toThrow(
    'Runtime MCP declaration escapes its source root: ../secret.json',
  );
  expect(existsSync(path.join(directory, 'secret.json'))).toBe(true);
});
