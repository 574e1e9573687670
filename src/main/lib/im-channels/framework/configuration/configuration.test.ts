import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { testSecrets } from '#main/lib/mcp/test/runtime.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { channelConfigs } from '../../schema.ts';
import type { ChannelConfig } from '../plugins/channel-plugin.ts';
import { ChannelConfigs } from './channel-configs.ts';
import { createChannelConfigFacet, isMaskedSecret, redactConfig } from './config-facet.ts';
import { IdentityChannelConfigRepository } from './config-repository.ts';
import { hasEnabledChannel } from './enabled-channels.ts';
import { ensureSlackStartupConfig, ensureTeamsStartupConfig } from '../runtime/startup-configs.ts';
import { ChannelStateRepository } from './state-repository.ts';
import { readWelcomeState, writeWelcomeState } from './welcome-state.ts';

beforeEach(() => {
  openTestDatabase();
  onTestFinished(installTestIdentity());
});

it('stores settings encrypted, for one identity, and counts their changes', () => {
  const open = () =>
    new IdentityChannelConfigRepository(createIdentityEncryptionProvider(() => secrets));
  let secrets = testSecrets();
  const configs = open();
  configs.write('ann', 'slack', { enabled: true, botToken: 'xoxb-secret' });
  expect(open().read('ann', 'slack')).toEqual({ enabled: true, botToken: 'xoxb-secret' });
  expect(configs.read('bob', 'slack')).toBeUndefined();
  const [row] = getDatabase().select().from(channelConfigs).all();
  expect(row!.encryptedConfig!.toString('latin1')).not.toContain('xoxb');

  expect(hasEnabledChannel(configs, 'ann', log)).toBe(true);
  configs.write('ann', 'slack', { enabled: false });
  expect(hasEnabledChannel(configs, 'ann', log)).toBe(false);
  configs.delete('ann', 'slack');
  expect([configs.read('ann', 'slack'), configs.listChannelIds('ann')]).toEqual([undefined, []]);
  expect(configs.getRevision('ann', 'slack')).toBe(3);

  // A channel whose settings cannot be read for now is started, and tries again.
  configs.write('ann', 'feishu', { enabled: false });
  secrets = testSecrets();
  expect(hasEnabledChannel(open(), 'ann', log)).toBe(true);
});

it('never replaces settings that cannot be read for now', async () => {
  const encryption = createIdentityEncryptionProvider(() => secrets);
  const open = () =>
    new ChannelConfigs({
      configs: new IdentityChannelConfigRepository(encryption),
      states: new ChannelStateRepository({ encryption, log }),
      log,
    });
  const keyring = testSecrets();
  let secrets = keyring;
  const plugin = { id: 'slack', config: createChannelConfigFacet({ isConfigured: () => true }) };
  const config = { enabled: true, teamId: 'T1' };
  await open().write(plugin, config);
  secrets = testSecrets();
  const configs = open();
  expect(configs.read('slack')).toBeUndefined();
  await expect(configs.change(plugin, () => ({ enabled: false }))).rejects.toThrow('authenticate');
  secrets = keyring;
  expect(configs.read('slack')).toEqual(config);
});

it('judges and masks settings', () => {
  const facet = createChannelConfigFacet({ isConfigured: () => true });
  expect([null, [], 'text', {}].map((value) => facet.schema.validate(value))).toEqual([
    false,
    false,
    false,
    true,
  ]);
  const stored = { enabled: 'true' };
  const copy = facet.normalize(stored);
  copy.enabled = true;
  expect([stored.enabled, facet.isEnabled(stored), facet.isEnabled(copy)]).toEqual([
    'true',
    false,
    true,
  ]);
  expect(facet.normalize(['a'])).toEqual({});

  const masked = redactConfig({ appId: 'cli_1', appSecret: 'abc', botToken: '', enabled: true });
  expect(masked).toEqual({ appId: 'cli_1', appSecret: '•••', botToken: '', enabled: true });
  expect(['•••', '', '••x'].map(isMaskedSecret)).toEqual([true, false, false]);
});

it.each<{
  config?: ChannelConfig;
  channel: 'slack' | 'msteams';
  isForced?: boolean;
  expected?: ChannelConfig;
}>([
  { channel: 'slack', expected: { enabled: false } },
  {
    channel: 'slack',
    config: { enabled: true, teamId: 'T1', botUserId: 'U1', botId: ' ' },
    expected: { enabled: false, teamId: 'T1', botUserId: 'U1', botId: ' ' },
  },
  { channel: 'slack', config: { enabled: true, teamId: 'T1', botUserId: 'U1', botId: 'B1' } },
  { channel: 'msteams', expected: { enabled: false } },
  { channel: 'msteams', config: { enabled: true, appId: 'a', tenantId: 't' } },
  {
    channel: 'msteams',
    config: { enabled: true, appId: 'a' },
    expected: { enabled: false, appId: 'a' },
  },
  {
    channel: 'msteams',
    config: { enabled: false },
    isForced: true,
    expected: { enabled: true },
  },
  { channel: 'msteams', config: { enabled: true }, isForced: true },
])('corrects the settings of $channel at start-up: $config', async (row) => {
  let saved: ChannelConfig | undefined;
  const configs: Parameters<typeof ensureSlackStartupConfig>[0] = {
    updateConfigOnly: async (_id, change) => void (saved = change(row.config)),
  };
  if (row.channel === 'slack') await ensureSlackStartupConfig(configs);
  else await ensureTeamsStartupConfig(configs, row.isForced === true);
  expect(saved).toEqual(row.expected);
});

it('remembers who was welcomed, and ignores damaged records', () => {
  const encryption = createIdentityEncryptionProvider(() => secrets);
  const secrets = testSecrets();
  const states = new ChannelStateRepository({ encryption, log });
  const state = states.open('dorpa', () => testIdentityScope());
  const welcome = { status: 'sent', attempts: 1, updatedAt: 5 } as const;
  writeWelcomeState(state, 'staff-1', welcome);
  expect(readWelcomeState(state, 'staff-1')).toEqual(welcome);
  expect(readWelcomeState(state, 'staff-2')).toBeUndefined();
  for (const damaged of [
    { ...welcome, status: 'pending' },
    { ...welcome, attempts: '1' },
  ]) {
    state.set('welcome:staff-1', damaged);
    expect(readWelcomeState(state, 'staff-1')).toBeUndefined();
  }
  const other = states.open('dorpa', () => testIdentityScope('bob'));
  expect(() => other.get('welcome:staff-1')).toThrow('IDENTITY_SCOPE_STALE');
});
