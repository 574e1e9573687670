import { existsSync, linkSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { installTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readIdentityPluginState } from './identity-plugin-state.ts';
import {
  parsePluginEnterpriseMetadata,
  writePluginEnterpriseMetadata,
  writePluginShareMetadata,
} from './origin-metadata.ts';
import { readPluginManifest } from './package/manifest.ts';
import { salesKit, writeTree, zipOf } from './test/plugins.ts';
import { openPlugins } from './test/service.ts';

test('lists the plugins in effect, and a broken one does not hide the others', async () => {
  const { service, install, roots, extensions, scope } = openPlugins();
  install('kit', salesKit({ dovriMarket: { pluginId: 'm1' } }));
  install('kit', salesKit({ version: '2.0.0' }), roots.custom);
  install('broken', { '.claude-plugin/plugin.json': '{' });
  install('plugin-cli', salesKit());
  install('smuggled', salesKit({ dovriEnterprise: { type: 'plugin', pluginId: 'e1' } }));
  const staged = writeTree(temporaryDirectory(), salesKit({ name: 'Team kit' }));
  await extensions.publish(scope, 'plugins', 'team', staged);

  const installed = await service.listInstalled();
  expect(installed.map(({ folderName, source }) => [folderName, source])).toEqual([
    ['team', 'enterprise'],
    ['kit', 'custom'],
  ]);
  expect(installed[1]).toMatchObject({ version: '2.0.0', connectors: [{ id: 'crm' }] });
  expect((await service.buildInstalledMarketPluginIndex()).byMarketId.get('m1')).toMatchObject({
    folderName: 'kit',
  });
  rmSync(path.join(roots.custom, 'kit'), { recursive: true });
  expect(await service.findInstalledMarketPlugins('other', scope, ['m1'])).toMatchObject([
    { folderName: 'kit', source: 'market', marketPluginId: 'm1' },
  ]);

  const offer = (marketPluginId: string) =>
    ({
      marketPluginId,
      folderName: marketPluginId,
      name: marketPluginId,
      description: '',
      source: 'market',
      installed: false,
    }) as const;
  service.attachMarket(async () => [offer('m1'), offer('m2')]);
  const all = await service.listAll();
  expect(all.map((plugin) => [plugin.folderName, plugin.installed])).toEqual([
    ['team', true],
    ['kit', true],
    ['m2', false],
  ]);

  const signOut = installTestIdentity('somebody-else');
  expect(await service.listInstalled()).toEqual([]);
  signOut();
});

test('offers the skills and commands of enabled plugins under stable ids', async () => {
  const { service, install, changes } = openPlugins();
  install('kit', salesKit({ name: 'Sales Kit' }));
  install('off', salesKit());
  await service.toggle({ folderName: 'off', disabled: true });
  expect(changes).toEqual(['plugin-disabled']);
  expect(await service.collectInstalledPluginSkills()).toMatchObject([
    {
      name: 'kit:quotes',
      nameEn: 'quotes',
      pluginId: 'plugin:market:kit:kit',
      pluginSkillId: 'plugin:market:kit:kit/skill/quotes',
    },
  ]);
  expect(await service.collectInstalledPluginCommands()).toMatchObject([
    { name: 'follow-up', pluginCommandRouteName: 'kit:follow-up' },
  ]);
  expect(await service.setPluginEnabledFromConnector({ folderName: 'off', enabled: true })).toEqual(
    { success: true },
  );
  expect(await service.collectInstalledPluginSkills()).toHaveLength(2);
});

test('a plugin that is installed again starts switched on', async () => {
  const { service, install, changes } = openPlugins();
  install('kit', salesKit());
  service.attachConnectorHost({
    isEnabled: () => false,
    status: () => undefined,
    synchronize: async () => {
      throw new Error('The database is closed');
    },
    forget: async () => {},
  });
  await service.toggle({ folderName: 'kit', disabled: true });
  await service.uninstall({ folderName: 'kit' });
  expect(changes).toEqual(['plugin-disabled', 'plugin-uninstalled']);
  install('kit', salesKit());
  expect(await service.listInstalled()).toMatchObject([{ folderName: 'kit', disabled: false }]);
});

test('an industry page may only enable the market plugin that it shows', async () => {
  const { service, install, scope, roots } = openPlugins();
  install('kit', salesKit({ dovriMarket: { pluginId: 'm1' } }));
  const request = {
    folderName: 'kit',
    disabled: false,
    source: 'market',
    marketPluginId: 'm1',
    industryCode: 'retail',
  } as const;
  await service.toggle(request);
  for (const change of [
    { disabled: true },
    { source: 'user' },
    { marketPluginId: 'm2' },
  ] as const) {
    await expect(service.toggle({ ...request, ...change })).rejects.toThrow(
      'PLUGIN_MARKET_IDENTITY_MISMATCH',
    );
  }
  expect(readIdentityPluginState(roots.market, scope.identityKey)).toBeUndefined();
});

test('refuses a state file that is linked or belongs to another identity', async () => {
  const { service, install, scope, roots } = openPlugins();
  install('kit', salesKit());
  await service.toggle({ folderName: 'kit', disabled: true });
  expect(() => readIdentityPluginState(roots.market, 'other')).toThrow(
    'IDENTITY_PLUGIN_INVALID_STATE',
  );
  linkSync(path.join(roots.market, '.plugins-state.json'), path.join(roots.market, 'second'));
  expect(() => readIdentityPluginState(roots.market, scope.identityKey)).toThrow(
    'IDENTITY_PLUGIN_UNSAFE_STATE',
  );
});

test('imports a zipped plugin and updates it only on request', async () => {
  const { service, roots } = openPlugins();
  const nested = { ...salesKit(), '__MACOSX/.claude-plugin/plugin.json': '{}' };
  expect(await service.importZip({ zip: await zipOf(nested, 'my-kit/') })).toBe('my-kit');
  expect(await service.importZip({ zip: await zipOf(salesKit({ name: 'Sales & more' })) })).toBe(
    'Sales-more',
  );
  const update = await zipOf(salesKit({ version: '2.0.0' }), 'my-kit/');
  await expect(service.importZip({ zip: update })).rejects.toThrow('PLUGIN_ALREADY_INSTALLED');
  await service.importZip({ zip: update, replace: true });
  expect(await service.listInstalled()).toMatchObject([
    { folderName: 'my-kit', version: '2.0.0' },
    { folderName: 'Sales-more', version: '1.0.0' },
  ]);
  expect(readdirSync(roots.custom)).toEqual(['Sales-more', 'my-kit']);
});

test('a failed import keeps the old version', async () => {
  let isApproved = true;
  const { service, roots } = openPlugins({
    approvals: {
      approvePackageDirectory: async () => {
        if (!isApproved) throw new CodedError('CLIENT_APPROVAL_REFUSED');
        return undefined;
      },
    },
  });
  await service.importZip({ zip: await zipOf(salesKit(), 'kit/') });
  isApproved = false;
  const two = { 'a/.claude-plugin/plugin.json': '{}', 'b/.claude-plugin/plugin.json': '{}' };
  const archives: [Buffer, string][] = [
    [await zipOf(salesKit({ version: '2' }), 'kit/'), 'CLIENT_APPROVAL_REFUSED'],
    [await zipOf({ 'kit/README.md': '' }), 'Missing plugin.json in zip file'],
    [await zipOf(two), 'Multiple plugin roots found in zip file'],
    [await zipOf(salesKit({ name: '' }), 'kit/'), "plugin.json must contain a 'name' field"],
    [await zipOf(salesKit({ skills: ['none'] }), 'kit/'), 'Plugin skill path not found: none'],
    [await zipOf(salesKit({ dovriEnterprise: {} }), 'kit/'), 'managed by an organisation'],
    [(await zipOf(salesKit(), 'kit/')).subarray(0, 200), 'ARCHIVE_REFUSED'],
  ];
  for (const [zip, message] of archives) {
    await expect(service.importZip({ zip, replace: true })).rejects.toThrow(message);
  }
  expect(readdirSync(roots.custom)).toEqual(['kit']);
  expect(await service.listInstalled()).toMatchObject([{ version: '1.0.0' }]);
});

test('an update that a crash has cut off leaves the old version', async () => {
  const { service, install, roots } = openPlugins();
  const id = '01234567-89ab-cdef-0123-456789abcdef';
  install(`.old-kit-${id}`, salesKit(), roots.custom);
  install(`.new-kit-${id}`, { 'README.md': '' }, roots.custom);
  expect(await service.listInstalled()).toMatchObject([{ folderName: 'kit' }]);
  expect(readdirSync(roots.custom)).toEqual(['kit']);
});

test("marks an organisation's import before it is installed", async () => {
  const { service, home, readManifest } = openPlugins();
  const zip = await zipOf(salesKit(), 'kit/');
  await service.importZip({ zip, enterpriseSource: { pluginId: 'e1', orgId: 'o1' } });
  const { dovriEnterprise } = readManifest(path.join(home, 'device/kit')) as Record<
    string,
    unknown
  >;
  expect(parsePluginEnterpriseMetadata(dovriEnterprise)).toEqual({ pluginId: 'e1', orgId: 'o1' });
  await expect(
    writePluginEnterpriseMetadata(temporaryDirectory(), { pluginId: 'e1' }),
  ).rejects.toThrow('Plugin package is missing plugin.json');
});

test('concurrent copies of one plugin are one copy, which no market updates', async () => {
  const { service, install, roots } = openPlugins();
  install('kit', salesKit({ extra: 1, dovriMarket: { pluginId: 'm1' } }));
  const fork = () => service.forkPlugin({ folderName: 'kit', setupState: { step: 2 } });
  expect(await Promise.all([fork(), fork()])).toEqual(['kit-custom', 'kit-custom']);
  const file = path.join(roots.custom, 'kit-custom/.dovri-plugin/plugin.json');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    name: 'kit-custom',
    extra: 1,
    customizedFrom: 'sales-kit',
    customizedFromFolderName: 'kit',
    nuvikworkUsageOrigin: 'created',
    customizedSetupState: { step: 2 },
  });
  expect(await fork()).toBe('kit-custom-2');
  await service.setCustomizedSetupState('kit-custom', 'done');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ customizedSetupState: 'done' });
  await expect(service.setCustomizedSetupState('kit', 'done')).rejects.toThrow(
    'Plugin directory not found',
  );
});

test("uses, shows and removes the organisation's plugin, but does not copy it", async () => {
  const { service, extensions, scope, shown, install } = openPlugins();
  install('kit', salesKit());
  const staged = writeTree(temporaryDirectory(), salesKit());
  const directory = await extensions.publish(scope, 'plugins', 'kit', staged);
  await expect(service.forkPlugin({ folderName: 'kit' })).rejects.toThrow(
    'PLUGIN_MANAGED_BY_ORGANIZATION',
  );
  await service.revealInstalledPluginFolder({ folderName: 'kit' });
  expect(shown).toEqual([directory]);
  await service.uninstall({ folderName: 'kit', source: 'enterprise' });
  expect(await service.listInstalled()).toMatchObject([{ source: 'market' }]);
  for (const folderName of ['.', '..', '']) {
    await expect(service.uninstall({ folderName })).rejects.toThrow('Invalid plugin folder name');
  }
});

test('prepares manifests for the engines and keeps their unknown keys', async () => {
  const { service, install, readManifest } = openPlugins();
  const kit = install('kit', salesKit({ skills: ['quotes'], author: { name: 'x' } }));
  const broken = install('broken', { '.claude-plugin/plugin.json': '{' });
  await service.normalizeInstalledPluginManifestsForSdk();
  expect(readManifest(kit)).toMatchObject({ skills: ['./skills/quotes'], author: { name: 'x' } });
  expect(readFileSync(path.join(broken, '.claude-plugin/plugin.json'), 'utf8')).toBe('{');
});

test('remembers the share that a plugin came from', async () => {
  const kit = writeTree(temporaryDirectory(), salesKit());
  await writePluginShareMetadata(kit, { shareId: 's1', extensionId: null });
  expect(await readPluginManifest(kit)).toMatchObject({ dovriShare: { shareId: 's1' } });
  const empty = temporaryDirectory();
  await writePluginShareMetadata(empty, { shareId: 's1', extensionId: null });
  expect(existsSync(path.join(empty, '.claude-plugin'))).toBe(false);
});
