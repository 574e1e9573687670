import { afterEach, beforeEach, expect, it } from 'vitest';
import { parse } from 'yaml';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { SlackStandIn } from '../test/slack-stand-in.ts';
import { botScopes, createSlackAppManifest } from './app-manifest.ts';
import { SlackSetUp } from './slack-set-up.ts';

let slack: SlackStandIn;
let config: ChannelConfig | undefined;
let tokens: Map<string, string>;
let isKeyringLocked: boolean;
beforeEach(async () => {
  slack = await SlackStandIn.start();
  process.env.NUVIKWORK_SLACK_ORIGIN = slack.origin;
  config = undefined;
  tokens = new Map();
  isKeyringLocked = false;
});
afterEach(() => slack.close());

const setUp = new SlackSetUp({
  channels: { getConfig: () => config, saveConfig: async (_id, saved) => (config = saved) },
  tokens: {
    load: async (name) => tokens.get(name),
    async save(name, value) {
      if (isKeyringLocked) throw new CodedError('CHANNEL_CREDENTIAL_ENCRYPTION_UNAVAILABLE');
      tokens.set(name, value);
    },
  },
  fetch,
  log: silentLogger,
});
const save = (entered: { botToken?: string; appToken?: string } = {}) =>
  setUp.save({ enabled: true, botToken: slack.botToken, appToken: slack.appToken, ...entered });

it('stores the tokens apart from the settings, once Slack has accepted both', async () => {
  expect(await setUp.read()).toBeNull();
  expect(await save()).toEqual({ success: true, teamName: 'Office', botName: 'agent' });
  const { teamId, botUserId, botId } = slack;
  expect(config).toMatchObject({
    enabled: true,
    accessPolicy: 'pairing',
    teamId,
    botUserId,
    botId,
  });
  expect(JSON.stringify(config)).not.toMatch(/xox|xapp/);
  expect(await setUp.read()).toMatchObject({ enabled: true, hasBotToken: true, hasAppToken: true });

  await slack.close();
  expect(await setUp.save({ enabled: false })).toMatchObject({ success: true });
  expect(config).toMatchObject({ enabled: false, teamId });
  expect(await setUp.save({ enabled: true })).toMatchObject({
    success: false,
    error: expect.stringContaining('can’t be reached'),
  });
});

it.each([
  [{ botToken: '' }, 'botToken', 'starts with “xoxb-”'],
  [{ botToken: 'xapp-1-A0AGENT-stand-in' }, 'botToken', 'not a bot token'],
  [{ appToken: 'xoxb-stand-in' }, 'appToken', 'not an app-level token'],
  [{ botToken: 'xoxb-old' }, 'botToken', 'invalid_auth'],
  [{ appToken: 'xapp-old' }, 'appToken', 'invalid_auth'],
])('explains what is wrong with %j', async (entered, field, reason) => {
  expect(await save(entered)).toEqual({
    success: false,
    field,
    error: expect.stringContaining(reason),
  });
  expect([config, tokens.size]).toEqual([undefined, 0]);
});

it('asks for missing permissions, for tokens of one app, and for a keyring', async () => {
  slack.scopes = botScopes.filter((scope) => scope !== 'files:write').join(',');
  expect(await save()).toMatchObject({ error: expect.stringContaining('files:write') });
  slack.scopes = botScopes.join(',');
  slack.appToken = 'xapp-1-A0OTHER-1';
  expect(await save()).toMatchObject({ error: expect.stringContaining('different Slack apps') });
  slack.appToken = 'xapp-1-A0AGENT-1';
  isKeyringLocked = true;
  expect(await save()).toMatchObject({ error: expect.stringContaining('keyring') });
});

it('describes the app to create', () => {
  const { manifest, createAppUrl } = createSlackAppManifest('My "Agent"');
  expect(parse(manifest)).toMatchObject({
    display_information: { name: 'My "Agent"' },
    features: { slash_commands: [{ command: '/myagent' }] },
    oauth_config: { scopes: { bot: botScopes } },
    settings: { socket_mode_enabled: true, interactivity: { is_enabled: true } },
  });
  expect(new URL(createAppUrl).searchParams.get('manifest_yaml')).toBe(manifest);
});
