import { symlinkSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { isLegacyClaimant } from './legacy-claimant.ts';
import { listPersonalPluginSourcesBatched } from './personal-plugin-sources.ts';
import { PluginCliInstalls } from './plugin-cli/plugin-cli-installs.ts';
import { describeFailure, PluginCliMigration } from './plugin-cli/plugin-cli-migration.ts';
import { convertToSourceLayout, inspect } from './plugin-format.ts';
import { salesKit, writeTree } from './test/plugins.ts';

test("finds the user's plugins in the shared directories", async () => {
  const home = temporaryDirectory();
  const enterprise = { '.dovri-plugin/plugin.json': { name: 'x', dovriEnterprise: {} } };
  writeTree(path.join(home, 'plugins/mine'), salesKit());
  writeTree(path.join(home, 'plugins/both'), { ...salesKit(), ...enterprise });
  writeTree(path.join(home, 'plugins/empty'), { 'README.md': '' });
  writeTree(path.join(home, 'elsewhere'), salesKit());
  writeTree(path.join(home, 'plugins/linked'), { 'README.md': '' });
  symlinkSync(
    path.join(home, 'elsewhere/.claude-plugin'),
    path.join(home, 'plugins/linked/.claude-plugin'),
  );
  const list = (assertCurrent = () => {}) => listPersonalPluginSourcesBatched(home, assertCurrent);
  expect(await list()).toEqual([{ kind: 'plugins', folder: 'mine' }]);
  symlinkSync(path.join(home, 'plugins'), path.join(home, 'plugins-custom'));
  await expect(
    list(() => {
      throw new Error('Superseded');
    }),
  ).rejects.toThrow('Superseded');
});

test('only the owner inherits the plugins of the shared directories', () => {
  const scope = testIdentityScope();
  const roots = { userData: '/data', sdkRoot: '/home' };
  const context = { sdkRoot: '/home', scope, assertCurrent: () => {}, log };
  const startup = { source: roots, roots, sdkLayout: 'legacy-v1' } as const;
  const isClaimant = (readOwner: () => string, layout: typeof startup | null = startup) =>
    isLegacyClaimant({ ...context, startup: layout, readOwner });
  expect(isClaimant(() => scope.identityKey)).toBe(true);
  expect(isClaimant(() => 'other')).toBe(false);
  expect(
    isClaimant(() => {
      throw new Error('Unknown');
    }),
  ).toBe(false);
  expect(isClaimant(() => scope.identityKey, null)).toBeUndefined();
});

test('converts a published plugin to our manifest layout', async () => {
  const kit = writeTree(temporaryDirectory(), salesKit());
  await convertToSourceLayout(kit);
  const format = await inspect(kit);
  expect(format).toMatchObject({ hasSource: true, hasLegacy: true, hasMarker: true });
  await expect(inspect(path.join(kit, 'none'))).rejects.toThrow('Plugin directory does not exist');
});

test('hands the plugins to the command line once, and again when its gate opens', async () => {
  const file = path.join(temporaryDirectory(), 'installed.json');
  const gate = new Emitter();
  let isEnabled = false;
  let hasSucceeded = false;
  let failure: Error | undefined;
  let scans = 0;
  const migration = new PluginCliMigration({
    isEnabled: () => isEnabled,
    onEnabled: (listener) => gate.on(() => void listener()),
    hasSucceeded: () => hasSucceeded,
    markSucceeded: () => void (hasSucceeded = true),
    service: {
      scanInstalledPluginsForRuntimeCompatibility: async () => {
        scans++;
        if (failure) throw failure;
        const plugin = { folderName: 'kit', path: '/kit', disabled: false, isCustom: false };
        return [{ ...plugin, source: 'market' }];
      },
    },
    installs: () => new PluginCliInstalls({ file }),
    log,
  });
  await migration.runPluginCliStartupSync('start');
  expect(scans).toBe(0);
  isEnabled = true;
  failure = new Error('Disk');
  await expect(migration.runPluginCliStartupSync('start')).rejects.toThrow('Disk');
  failure = undefined;
  await migration.runPluginCliStartupSync('start');
  await migration.runPluginCliStartupSync('start');
  expect(scans).toBe(2);
  expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject({
    plugins: [{ name: 'kit', enabled: true }],
  });
  await Promise.all([migration.reconcile('gate'), migration.reconcile('gate')]);
  expect(scans).toBe(3);
  expect(describeFailure({ code: 5, message: 'x', secret: 'y' })).toBe('{"message":"x","code":5}');
});
