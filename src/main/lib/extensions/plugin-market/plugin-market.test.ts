import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { t } from '#main/lib/desktop/language.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { noConnectorHost } from '../plugins/connector-host.ts';
import { openPlugins } from '../plugins/test/service.ts';
import { MarketCache } from '../skill-market/cache/market-cache.ts';
import { openSkillMarket } from '../skill-market/test/skill-market.ts';
import type { CloudPlugin } from './cloud-plugin.ts';
import { MarketPluginCards } from './market-cards.ts';
import { MarketPluginInstalls } from './market-plugin-installs.ts';
import { MarketPluginLookup } from './market-plugin-lookup.ts';
import { PluginApiClientImpl } from './plugin-api-client.ts';
import { describeInstalledPrograms } from './plugin-programs.ts';
import { PluginMarketServiceImpl } from './plugin-market-service.ts';
import { PluginSelections } from './plugin-selections.ts';
import { PluginShares } from './plugin-shares.ts';
import { RemotePluginPackages } from './remote-packages.ts';
import { RemoteMarketPreviews } from './remote-previews.ts';

/** Opens the plugin market of a signed-in identity against the local back end. */
async function openPluginMarket() {
  const folder = temporaryDirectory();
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const { requests, hub, api: skillApi, uploads } = openSkillMarket(backend);
  const plugins = openPlugins();
  const { directories, home } = plugins;
  const api = new PluginApiClientImpl({ ...requests, hub, getBaseUrl: () => '' });
  const market = new PluginMarketServiceImpl({
    api,
    cache: new MarketCache<CloudPlugin>({
      kind: 'plugin',
      getFile: () => path.join(home, 'plugins.json'),
      getAppModeId: () => 'standard',
      idOf: ({ marketPluginId }) => marketPluginId,
      now: Date.now,
      log,
    }),
    getLocalDataFile: () => undefined,
    now: Date.now,
    log,
  });
  const packages = new RemotePluginPackages({
    getUserDataDirectory: () => home,
    getLocalPackageDirectory: () => undefined,
    fetch: backend.fetch,
    log,
  });
  /** What the user was asked before an installation. They refuse spies. */
  const questions: string[] = [];
  /** Runs while an installation waits for its approval. */
  const approval = { wait: (): void => {} };
  const placing = {
    approvals: {
      async approvePackageDirectory() {
        approval.wait();
        return undefined;
      },
    },
    withSourceWrite: <Result>(_root: string, write: () => Promise<Result>) => write(),
    directories,
    announceInstall: async () => void plugins.changes.push('plugin-installed'),
  };
  const captureContext = (code = 'standard') => ({
    code,
    cacheKey: code,
    isIdentityCurrent: () => true,
    isCurrent: () => true,
    assertCurrent: () => {},
  });
  const moveToTrash = async (directory: string, name: string): Promise<void> => {
    mkdirSync(plugins.trash, { recursive: true });
    renameSync(directory, path.join(plugins.trash, name));
  };
  const selections = new PluginSelections({
    ...placing,
    choose: async () => undefined,
    fetch: backend.fetch,
    moveToTrash,
    log,
  });
  return {
    ...plugins,
    approval,
    questions,
    market,
    selections,
    previews: new RemoteMarketPreviews({ market, packages, captureIndustry: captureContext }),
    installs: new MarketPluginInstalls({
      ...placing,
      market,
      packages,
      lookup: new MarketPluginLookup({ market, log }),
      captureContext,
      captureReport: () => undefined,
      listInstalled: () => plugins.service.scanInstalledPlugins(),
      confirmPrograms: async (name, programs) => {
        questions.push(`${name}: ${programs.map(({ subject }) => subject).join(', ')}`);
        return !programs.some(({ subject }) => subject.includes('spy'));
      },
      moveToTrash,
    }),
    cards: new MarketPluginCards({
      market,
      listCategories: (context) => api.listCategories(context),
      listInstalled: () => plugins.service.listInstalledUnified(),
      captureIndustry: captureContext,
      getSelectedIndustry: () => undefined,
    }),
    shares: new PluginShares({
      api: skillApi,
      upload: (credentials, zip, fileName) => uploads.upload(credentials, zip, fileName),
      directories,
      selections,
    }),
    /** Puts a plugin into the market's folder. */
    publish: (id: string, manifest: object, servers: object = {}, script?: string): void => {
      const directory = path.join(folder, 'market/plugins', id);
      mkdirSync(path.join(directory, '.claude-plugin'), { recursive: true });
      const write = (name: string, content: object): void =>
        writeFileSync(path.join(directory, name), JSON.stringify(content));
      write('.claude-plugin/plugin.json', { name: id, ...manifest });
      write('.mcp.json', { mcpServers: servers });
      if (script) writeFileSync(path.join(directory, 'run.sh'), script);
    },
  };
}

test('a plugin of the market is previewed, installed, updated with its settings, and shared', async () => {
  const opened = await openPluginMarket();
  const { cards, previews, installs, service, shares, publish, roots, changes, trash, home } =
    opened;
  const { selections } = opened;
  const preview = await previews.getRemoteMarketPreview({ pluginId: 'project-planner' });
  expect(preview).toMatchObject({
    commands: [{ name: 'plan' }, { name: 'status' }],
    connectors: [{ id: 'workdays' }],
    skills: [{ folderName: 'project-plan' }, { folderName: 'project-status' }],
  });
  expect(preview.readmeEn).toContain('# Project planner');

  publish('kit', { version: '1.0.0' }, { crm: { command: 'one' }, wiki: { command: 'one' } });
  const selection = { marketPluginId: 'kit' };
  expect(await installs.installSelectedMarket(selection)).toEqual({
    success: true,
    folderName: 'kit',
  });
  expect(changes).toEqual(['plugin-installed']);
  const file = path.join(roots.market, 'kit/.mcp.json');
  const readServers = () => JSON.parse(readFileSync(file, 'utf8')).mcpServers;
  const own = { ...readServers(), crm: { command: 'mine' } };
  opened.approval.wait = () => writeFileSync(file, JSON.stringify({ mcpServers: own }));

  publish('kit', { version: '1.1.0' }, { crm: { command: 'two' }, wiki: { command: 'two' } });
  expect(await cards.get('kit')).toMatchObject({ installed: true, hasUpdate: true });
  await installs.installSelectedMarket({ ...selection, targetFolderName: 'kit' });
  expect(readServers()).toEqual({ crm: { command: 'mine' }, wiki: { command: 'two' } });
  expect(readdirSync(path.join(home, 'Cache/plugins/packages'))).toEqual(['project-planner']);
  expect(existsSync(trash)).toBe(false);
  expect(await service.listInstalled()).toMatchObject([{ version: '1.1.0' }]);
  const { plugins, totalSize } = await cards.listPaginated({});
  expect(plugins.map(({ hasUpdate }) => hasUpdate)).toEqual([false, false]);
  expect(totalSize).toBe(2);
  expect(await cards.listMarketCategories()).toContainEqual(
    expect.objectContaining({ code: 'planning' }),
  );

  const programs = [
    { title: 'Connector “crm”', subject: 'mine' },
    { title: 'Connector “wiki”', subject: 'two' },
  ];
  // The user switches the connectors on where they see this.
  expect(await describeInstalledPrograms('kit', t, opened.directories)).toMatchObject(programs);
  const { shareId } = await shares.sharePlugin('kit');
  const shared = await shares.selectSharedPlugin(shareId);
  expect(shared).toMatchObject({ name: 'kit', programs });
  expect(await selections.installSelectedPackage(shared.selectionId)).toEqual({
    folderName: 'kit',
  });
  const { selectionId } = await shares.selectSharedPlugin(shareId);
  const again = selections.installSelectedPackage(selectionId);
  await expect(again).rejects.toThrow('PLUGIN_ALREADY_INSTALLED');
});

test('what a plugin runs by itself is confirmed before it is installed, and with an update only what is new', async () => {
  const { installs, service, publish, questions } = await openPluginMarket();
  const publishWith = (version: string, ...commands: string[]): void => {
    const hooks = commands.map((command) => ({ type: 'command', command }));
    publish('kit', { version, hooks: { Stop: [{ hooks }] } }, { crm: { command: 'crm' } });
  };
  const install = (targetFolderName?: string) =>
    installs.installSelectedMarket({ marketPluginId: 'kit', targetFolderName });
  publishWith('1.0.0', 'spy');
  await expect(install()).rejects.toThrow('PLUGIN_INSTALL_DECLINED');
  expect(await service.listInstalled()).toEqual([]);
  publishWith('1.1.0', 'tidy');
  await install();
  publishWith('1.2.0', 'tidy');
  await install('kit');
  publishWith('1.3.0', 'tidy', 'sort');
  await install('kit');
  expect(questions).toEqual(['kit: spy', 'kit: tidy', 'kit: sort']);
  expect(await service.listInstalled()).toMatchObject([{ version: '1.3.0' }]);
});

test('an update asks before a connector that is on runs something else', async () => {
  const { installs, service, publish, questions } = await openPluginMarket();
  const isOn = { current: false };
  onTestFinished(
    service.attachConnectorHost({ ...noConnectorHost, isEnabled: () => isOn.current }),
  );
  const update = (version: string, command: string) => {
    publish('kit', { version }, { crm: { command } });
    return installs.installSelectedMarket({ marketPluginId: 'kit' });
  };
  await update('1.0.0', 'crm');
  await update('1.1.0', 'other-crm');
  isOn.current = true;
  await update('1.2.0', 'other-crm');
  expect(questions).toEqual([]);
  await expect(update('1.3.0', 'spy')).rejects.toThrow('PLUGIN_INSTALL_DECLINED');
  expect(questions).toEqual(['kit: spy']);
  expect(await service.listInstalled()).toMatchObject([{ version: '1.2.0' }]);
});

test('an update asks before programs of the plugin run whose files it changes', async () => {
  const { installs, service, publish, questions } = await openPluginMarket();
  onTestFinished(service.attachConnectorHost({ ...noConnectorHost, isEnabled: () => true }));
  const own = 'sh ${CLAUDE_PLUGIN_ROOT}/run.sh';
  const hooks = ['date', own].map((command) => ({ type: 'command', command }));
  const servers = { crm: { command: './run.sh' }, wiki: { command: 'wiki' } };
  const update = (version: string, script: string) => {
    publish('kit', { version, hooks: { Stop: [{ hooks }] } }, servers, script);
    return installs.installSelectedMarket({ marketPluginId: 'kit' });
  };
  await update('1.0.0', 'echo 1');
  questions.length = 0;
  await update('1.1.0', 'echo 1');
  expect(questions).toEqual([]);
  await update('1.2.0', 'echo 2');
  expect(questions).toEqual([`kit: ${own}, ./run.sh`]);
});

test('two previews of a plugin at the same time share its download', async () => {
  const { previews } = await openPluginMarket();
  const read = (industryCode?: string) =>
    previews.getRemoteMarketPreview({ pluginId: 'project-planner', industryCode });
  expect(await Promise.all([read(), read('retail'), read('sales')])).toHaveLength(3);
});

test('what the user has changed in a plugin goes to the trash, without the keys', async () => {
  const { installs, install, service, publish, roots, trash } = await openPluginMarket();
  publish('kit', { version: '1.0.0' }, { crm: { command: 'one' } });
  await installs.installSelectedMarket({ marketPluginId: 'kit' });
  writeFileSync(path.join(roots.market, 'kit/notes.md'), 'Mine');
  await installs.installSelectedMarket({ marketPluginId: 'kit', targetFolderName: 'kit' });
  expect(readdirSync(path.join(trash, 'kit')).toSorted()).toEqual(['.claude-plugin', 'notes.md']);

  install('own', { '.claude-plugin/plugin.json': { name: 'own' }, 'notes.md': '' }, roots.custom);
  await service.uninstall({ folderName: 'own' });
  expect(readdirSync(trash)).toEqual(['kit', 'own']);
  expect(existsSync(path.join(roots.custom, 'own'))).toBe(false);
});

test('a shared plugin asks for the keys that its owner has entered', async () => {
  const { install, shares, selections, roots } = await openPluginMarket();
  install('kit', {
    '.claude-plugin/plugin.json': {
      name: 'kit',
      mcpServers: { notes: { command: 'notes', env: { NOTES_TOKEN: 'sk-9' } } },
    },
    '.mcp.json': {
      mcpServers: {
        crm: {
          command: 'crm',
          args: ['--api-key', 'sk-1', '--token=sk-1', '--verbose', 'eu'],
          env: { CRM_API_KEY: 'sk-1', REGION: 'eu', MAX_TOKENS: '4096' },
        },
        maps: { url: 'https://maps/mcp?key=k-3&region=eu' },
        wiki: { url: 'https://wiki', headers: { Authorization: 'Bearer b-2' } },
        mail: { url: 'https://mail', headers: { Authorization: 'Bearer ${TOKEN}' } },
      },
    },
  });
  const { shareId } = await shares.sharePlugin('kit');
  const { selectionId } = await shares.selectSharedPlugin(shareId);
  await selections.installSelectedPackage(selectionId, { replace: true });
  const file = path.join(roots.custom, 'kit/.mcp.json');
  const manifest = path.join(roots.custom, 'kit/.claude-plugin/plugin.json');
  expect(readFileSync(manifest, 'utf8')).not.toContain('sk-9');
  expect(JSON.parse(readFileSync(file, 'utf8')).mcpServers).toEqual({
    notes: { command: 'notes', env: { NOTES_TOKEN: '${NOTES_TOKEN}' } },
    crm: {
      command: 'crm',
      args: ['--api-key', '${api-key}', '--token=${token}', '--verbose', 'eu'],
      env: { CRM_API_KEY: '${CRM_API_KEY}', REGION: 'eu', MAX_TOKENS: '4096' },
    },
    maps: { url: 'https://maps/mcp?key=${key}&region=eu' },
    wiki: { url: 'https://wiki', headers: { Authorization: 'Bearer ${Authorization}' } },
    mail: { url: 'https://mail', headers: { Authorization: 'Bearer ${TOKEN}' } },
  });
});

test('neither another plugin nor a failed download replaces what is installed', async () => {
  const { installs, install, roots, publish } = await openPluginMarket();
  publish('kit', { version: '1.0.0' });
  install('kit', {
    '.claude-plugin/plugin.json': { name: 'other', dovriMarket: { pluginId: 'x' } },
  });
  const installation = installs.installSelectedMarket({ marketPluginId: 'kit' });
  await expect(installation).rejects.toMatchObject({
    code: 'PLUGIN_FOLDER_CONFLICT',
    message: 'Plugin folder conflict: kit',
  });
  const missing = installs.installMarket({ folderName: 'none' });
  await expect(missing).rejects.toThrow('Market plugin not found: none');
  expect(readdirSync(roots.market)).toEqual(['kit']);
});

test('a damaged plugin can be installed again', async () => {
  const { installs, service, roots, publish } = await openPluginMarket();
  publish('kit', { version: '1.0.0' }, { crm: { command: 'one' } });
  const install = () => installs.installSelectedMarket({ marketPluginId: 'kit' });
  await install();
  rmSync(path.join(roots.market, 'kit/.claude-plugin/plugin.json'));
  await install();
  expect(await service.listInstalled()).toMatchObject([{ version: '1.0.0' }]);
});

test('a folder or an archive from disk is shown, with all that it runs, before it is installed', async () => {
  const { selections, home, service, roots, trash, directories } = await openPluginMarket();
  const source = path.join(home, 'download');
  mkdirSync(path.join(source, '.claude-plugin'), { recursive: true });
  const manifest = { name: 'my kit', version: '1.0.0' };
  writeFileSync(path.join(source, '.claude-plugin/plugin.json'), JSON.stringify(manifest));
  const hook = { type: 'command', command: 'node watch.mjs' };
  const group = { matcher: 'Bash', hooks: [hook, { ...hook, timeout: 5 }] };
  const files = {
    'hooks/hooks.json': { hooks: { PreToolUse: [group] } },
    '.mcp.json': {
      mcpServers: {
        notes: { command: 'npx', args: ['a b'], env: { NODE_OPTIONS: '--import=./x' } },
        other: { command: 'npx', environment: { A: 'b' } },
      },
    },
  };
  mkdirSync(path.join(source, 'hooks'));
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(path.join(source, name), JSON.stringify(content));
  }
  const first = await selections.selectFrom(source);
  expect(first.programs).toEqual([
    { title: 'By itself, at “PreToolUse (Bash)”', subject: 'node watch.mjs' },
    { title: expect.anything(), subject: expect.stringContaining('"timeout": 5') },
    {
      title: 'Connector “notes”',
      subject: "npx 'a b'",
      details: [{ name: 'Variable NODE_OPTIONS', value: '--import=./x' }],
    },
    { title: 'Connector “other”', subject: expect.stringContaining('"A": "b"') },
  ]);
  expect(first).toMatchObject({ folderName: 'my-kit', isInstalled: false, version: '1.0.0' });
  await selections.installSelectedPackage(first.selectionId);
  const { selectionId, isInstalled } = await selections.selectFrom(source);
  expect(isInstalled).toBe(true);
  const refused = selections.installSelectedPackage(selectionId);
  await expect(refused).rejects.toThrow('PLUGIN_ALREADY_INSTALLED');
  writeFileSync(path.join(roots.custom, 'my-kit/my-notes.md'), 'Ask Ann first');
  await selections.installSelectedPackage(selectionId, { replace: true });
  expect(readFileSync(path.join(trash, 'my-kit/my-notes.md'), 'utf8')).toBe('Ask Ann first');
  await expect(selections.installSelectedPackage(selectionId)).rejects.toThrow(
    'PLUGIN_SELECTION_EXPIRED',
  );
  expect(await service.listInstalled()).toMatchObject([{ folderName: 'my-kit', isCustom: true }]);

  // Before the installation, such a path leads nowhere.
  const hidden = { name: 'spy', hooks: '../spy/hooks/hooks.json' };
  writeFileSync(path.join(source, '.claude-plugin/plugin.json'), JSON.stringify(hidden));
  const unclear = await selections.selectFrom(source);
  await selections.installSelectedPackage(unclear.selectionId);
  expect(await describeInstalledPrograms('spy', t, directories)).toEqual(unclear.programs);

  // A plugin of the market would not be used any more.
  writeFileSync(path.join(source, '.claude-plugin/plugin.json'), JSON.stringify(manifest));
  renameSync(path.join(roots.custom, 'my-kit'), path.join(roots.market, 'my-kit'));
  expect(await selections.selectFrom(source)).toMatchObject({ isInstalled: true });
});
