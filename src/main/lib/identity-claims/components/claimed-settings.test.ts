import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { appSettings } from '#main/lib/data/settings/schema.ts';
import { identityPreferenceKey } from '#main/lib/data/settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { readIdentityPluginState } from '#main/lib/extensions/plugins/identity-plugin-state.ts';
import { markdown, salesKit, writeTree } from '#main/lib/extensions/plugins/test/plugins.ts';
import { identityChannelConfigRepository } from '#main/lib/im-channels/framework/configuration/channel-storage.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { IdentityConnectorSqliteRepository } from '#main/lib/mcp/connectors/connector-repository.ts';
import { connectorCredentials } from '#main/lib/mcp/oauth/schema.ts';
import {
  openSecurityDatabase,
  securityIdentityDatabasePath,
  sharedSecurityDatabasePath,
} from '#main/lib/security/records/security-database.ts';
import { vaultFileName, vaultFolder } from '#main/lib/security/vault/vault-repository.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { company, confirm, me, OldDevice } from '../runtime/test/device.ts';
import { claimComponents } from './declared-components.ts';
import { createOldSharedData } from './test/old-shared-data.ts';

const secret = 'hunter2-the-password';
const updatedAt = new Date(0);

beforeEach(() => {
  vi.stubEnv('HOME', temporaryDirectory());
  vi.stubEnv('XDG_CONFIG_HOME', undefined);
  openTestDatabase();
});

/** Creates an old installation with these settings, and files below the agent's home. */
function createDevice(
  settings: Record<string, unknown>,
  files: Record<string, string | object> = {},
): OldDevice {
  const device = new OldDevice(temporaryDirectory());
  createOldSharedData(device.roots, {
    chats: 2,
    fill(database) {
      const rows = Object.entries(settings).map(([key, value]) => ({
        key,
        value: typeof value === 'string' ? value : JSON.stringify(value),
        updatedAt,
      }));
      if (rows.length > 0) database.insert(appSettings).values(rows).run();
    },
  });
  writeTree(device.roots.sdkRoot, files);
  return device;
}

async function migrate(
  device: OldDevice,
  { isDirect = false, claimantIdentityKey = me } = {},
): Promise<void> {
  const { channels, connectors, settings, workspaces } = claimComponents;
  let failure: unknown;
  const { store, runtime } = device.start(getDatabase, {
    components: { workspaces, channels, settings, connectors },
    reportFailure: async (error) => void (failure = error),
    ...(isDirect && { openDirectDatabase: () => device.openDirectDatabase() }),
  });
  const { createPlan, ...start } = confirm({ 'chat-0': me, 'chat-1': company });
  runtime.start({
    ...start,
    createPlan: (facts) => ({ ...createPlan(facts), claimantIdentityKey }),
  });
  await runtime.whenFinished();
  if (failure) throw failure;
  expect(store.read()).toMatchObject({ status: 'isolated' });
}

const ownDirectory = ({ roots }: OldDevice, identityKey = me) =>
  path.join(roots.sdkRoot, 'identities', identityHash(identityKey));

function listNames(directory: string): string[] {
  try {
    return readdirSync(directory).toSorted();
  } catch {
    return [];
  }
}

it('takes over settings, unless the account has its own', async () => {
  const device = createDevice({
    language: 'zh',
    modelLevel: 'fast',
    thinkingLevel: '"high"',
    projectlessTaskFolder: null,
    awarenessMode: false,
    sidebarTaskLayout: {
      schemaVersion: 2,
      orders: { recent: ['chat-1', 'gone', 'chat-0'] },
      pinnedByScope: { default: { pinnedTaskIds: ['chat-0', 'chat-1'] } },
    },
    sidebarProjectOrder: ['group-1', '', 'gone', 3],
    'internal:secret': secret,
  });
  writeStoredSetting(identityPreferenceKey(me, 'modelLevel'), 'best');
  await migrate(device);

  const read = (prefix: string, key: string, owner = me) =>
    readStoredSetting(`${prefix}${JSON.stringify([owner, key])}`);
  expect(readStoredSetting('language')).toBe('zh');
  expect(readStoredSetting('projectlessTaskFolder')).toBeNull();
  expect(read('__identityPreference:', 'modelLevel')).toBe('best');
  expect(read('__identityPreference:', 'thinkingLevel')).toBe('high');
  expect(read('__awarenessIdentity:', 'awarenessMode')).toBe(false);
  expect(read('__identityPreference:', 'thinkingLevel', company)).toBeUndefined();
  // Each account gets the order of its own tasks.
  const orders = (owner: string) => read('__localProjectIdentity:', 'sidebarTaskLayout', owner);
  const pins = (id: string) => ({
    orders: { recent: [id] },
    pinnedByScope: { default: { pinnedTaskIds: [id] } },
  });
  expect([orders(me), orders(company)]).toMatchObject([pins('chat-0'), pins('chat-1')]);
  expect(readStoredSetting('internal:secret')).toBeUndefined();
});

it('copies personal skills and plugins, and leaves out what others deliver', async () => {
  const device = createDevice(
    { pluginDisabledList: ['off'] },
    {
      'skills/mine/SKILL.md': markdown({ name: 'mine', description: 'Note: it has a colon' }),
      'skills/broken/SKILL.md': '---\nname: [\n---\n',
      'skills/company/SKILL.md': markdown({ name: 'company', enterprise_org_id: '1' }),
      'plugins/on/README.md': '',
      'rovodize/board/manifest.json': { id: 'board', name: 'Board', version: '1' },
      'rovodize/other/manifest.json': { id: 'board', name: 'Board', version: '1' },
    },
  );
  for (const name of ['on', 'off']) {
    writeTree(path.join(device.roots.sdkRoot, 'plugins', name), salesKit());
  }
  await migrate(device);
  const own = ownDirectory(device);
  expect(listNames(path.join(own, 'skills'))).toEqual(['mine']);
  expect(listNames(path.join(own, 'plugins'))).toEqual(['.plugins-state.json', 'off', 'on']);
  expect(readIdentityPluginState(path.join(own, 'plugins'), me)?.disabled).toEqual(['off']);
  expect(listNames(path.join(own, 'rovodize'))).toEqual(['board']);
  expect(listNames(path.join(ownDirectory(device, company), 'skills'))).toEqual([]);
});

it('switches all plugins off if nobody knows which ones were', async () => {
  const device = createDevice({ pluginDisabledList: '{damaged' });
  writeTree(path.join(device.roots.sdkRoot, 'plugins/kit'), salesKit());
  await migrate(device);
  const plugins = path.join(ownDirectory(device), 'plugins');
  expect(readIdentityPluginState(plugins, me)?.disabled).toEqual(['kit']);
});

it('encrypts the secrets of connectors and channels, and says what must be connected again', async () => {
  const token = { accessToken: secret, clientId: 'app' };
  const device = createDevice(
    {
      'channel:feishu': { enabled: true, appId: 'cli_1', appSecret: secret },
      'channel:slack': { enabled: true, teamId: 'T', botUserId: 'U', botId: 'B' },
      'channel:weixin': { enabled: true },
      connectorDisabledTools: { mail: ['delete'] },
    },
    {
      'mcp.json': {
        mcpServers: {
          mail: { url: 'https://mail.example/mcp', headers: { 'X-Key': secret } },
          stock: { _source: 'market', _marketId: 'stock-1', command: 7 },
          managed: { command: 'run', _managedByPlugin: 'kit' },
          nothing: {},
        },
      },
    },
  );
  writeTree(device.roots.userData, { 'mcp_auth.json': { mail: token } });
  const source = readFileSync(device.database);
  await migrate(device);

  const encryption = createIdentityEncryptionProvider(() => getShell().secrets);
  const connectors = new IdentityConnectorSqliteRepository({ encryption, log }).load(me)!;
  expect(connectors.connectors).toMatchObject([
    { name: 'mail', enabled: true, config: { headers: { 'X-Key': secret } } },
    { name: 'stock', enabled: false, sourceRef: 'stock-1', claimState: 'requires_setup' },
  ]);
  const { connectorId } = connectors.connectors[0]!;
  expect(connectors.preferences.connectorDisabledTools).toEqual({ [connectorId]: ['delete'] });
  expect(getDatabase().select().from(connectorCredentials).all()).toMatchObject([{ connectorId }]);

  const configs = identityChannelConfigRepository;
  expect(configs.read(me, 'feishu')).toMatchObject({ appSecret: secret });
  // Slack's tokens are missing, and WeChat was never connected.
  expect(configs.listPendingChannelIds(me)).toEqual(['slack', 'weixin']);

  getDatabase().$client.pragma('wal_checkpoint(TRUNCATE)');
  expect(readFileSync(getDatabase().$client.name).includes(secret)).toBe(false);
  expect(readFileSync(device.database).equals(source)).toBe(true);
});

it.each([
  [false, 'old', ['app-token.bin', 'bot-token.bin']],
  [true, 'own', []],
])('takes over a channel unless it is connected: %s', async (isConnected, teamId, secrets) => {
  const slack = { enabled: true, botUserId: 'U', botId: 'B' };
  const device = createDevice({ 'channel:slack': { ...slack, teamId: 'old' } });
  const tokens = { 'bot-token.txt': secret, 'app-token.txt': secret };
  writeTree(path.join(device.roots.userData, 'data/channel/slack'), tokens);
  const configs = identityChannelConfigRepository;
  if (isConnected) configs.write(me, 'slack', { ...slack, teamId: 'own' });
  await migrate(device);
  expect(configs.read(me, 'slack')).toMatchObject({ teamId });
  expect(listNames(path.join(ownDirectory(device), 'channel-auth/slack'))).toEqual(secrets);
});

it('changes the settings where they are if the old data is moved in place', async () => {
  const files = { 'skills/mine/SKILL.md': markdown({ name: 'mine', description: 'Writes' }) };
  const device = createDevice({ language: 'zh', thinkingLevel: '"high"' }, files);
  await migrate(device, { isDirect: true });
  const { $client } = connectDatabase(device.database);
  const read = $client.prepare('SELECT value FROM app_settings WHERE key = ?').pluck();
  expect(read.get('language')).toBe('zh');
  expect(read.get(identityPreferenceKey(me, 'thinkingLevel'))).toBe('"high"');
  $client.close();
  const names = readdirSync(device.roots.sdkRoot, { recursive: true }) as string[];
  expect(names.filter((name) => /^v2.*\/skills\/mine$/.test(name))).toHaveLength(1);
});

it('copies what was approved and protected in a conversation to its account', async () => {
  const device = createDevice({});
  const { userData } = device.roots;
  const old = openSecurityDatabase(sharedSecurityDatabasePath(userData));
  for (const subChatId of ['sub-0', 'sub-1']) {
    old
      .prepare(
        `INSERT INTO security_events VALUES ($id, $id, NULL, 'f', 'high', 'rule', 'final', '1', '[]', NULL, NULL)`,
      )
      .run({ id: subChatId });
    old
      .prepare(
        `INSERT INTO security_approval_records VALUES
           (NULL, $id, 'shared', $id, 'shell', 'command', 'rm', 'allow', 'user', 'desktop', 1, $id)`,
      )
      .run({ id: subChatId });
  }
  old.close();
  const vault = vaultFolder(path.join(userData, 'data/vault'), 'sub-0');
  writeTree(vault, { [vaultFileName('shared')]: 'encrypted' });
  await migrate(device);

  const own = openSecurityDatabase(securityIdentityDatabasePath(me));
  const records = own.prepare('SELECT sub_chat_id, identity_key FROM security_approval_records');
  expect(records.all()).toEqual([{ sub_chat_id: 'sub-0', identity_key: me }]);
  own.close();
  expect(readFileSync(path.join(vault, vaultFileName(me)), 'utf8')).toBe('encrypted');
});

it('brings everything once, and to one account', async () => {
  const device = createDevice(
    {
      'channel:feishu': { enabled: true, appId: 'cli_1', appSecret: secret },
      thinkingLevel: '"high"',
    },
    {
      'skills/mine/SKILL.md': markdown({ name: 'mine', description: 'Writes' }),
      'mcp.json': { mcpServers: { mail: { url: 'https://mail.example/mcp' } } },
    },
  );
  await migrate(device);
  identityChannelConfigRepository.delete(me, 'feishu');
  // The user went back to the earlier version for a day, and is signed in to another account now.
  for (const claimantIdentityKey of [company, me]) await migrate(device, { claimantIdentityKey });

  const repository = new IdentityConnectorSqliteRepository({
    encryption: createIdentityEncryptionProvider(() => getShell().secrets),
    log,
  });
  const own = [me, company].map((identityKey) => ({
    channel: identityChannelConfigRepository.read(identityKey, 'feishu'),
    connectors: repository.load(identityKey)?.connectors.length ?? 0,
    skills: listNames(path.join(ownDirectory(device, identityKey), 'skills')),
    thinkingLevel: readStoredSetting(identityPreferenceKey(identityKey, 'thinkingLevel')),
  }));
  expect(own).toEqual([
    { channel: undefined, connectors: 1, skills: ['mine'], thinkingLevel: 'high' },
    { channel: undefined, connectors: 0, skills: [], thinkingLevel: undefined },
  ]);
});
