import { beforeEach, describe, expect, it } from 'vitest';
import { runWithTestIdentity } from '#test/identity.ts';
import { ChannelRegistrations } from '../../framework/configuration/registrations.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { WecomBotSettings } from './bot-settings.ts';

describe('the settings of the WeCom bot', () => {
  let config: ChannelConfig | undefined;
  let settings: WecomBotSettings;
  let isCreated = false;

  beforeEach(() => {
    config = { enabled: true, botId: 'bot', secret: 'abc' };
    settings = new WecomBotSettings({
      configs: { getConfig: () => config, saveConfig: async (_id, saved) => void (config = saved) },
      registrations: new ChannelRegistrations({ configs: { getRevision: () => 1 }, now: Date.now }),
      bots: {
        generateWecomBotQRCode: async () => ({ scode: 's1', authUrl: 'https://wecom.example' }),
        pollWecomBotQRResult: async () =>
          isCreated ? { status: 'success', botId: 'new', secret: 'xyz' } : { status: 'pending' },
      },
      refreshWecomMcpProvider: async () => {},
    });
  });

  it('never show the secret, and keep it when its mask comes back', async () => {
    const shown = settings.read()!;
    expect(shown.secret).toBe('•••');
    await settings.save({ ...shown, wsUrl: 'wss://wecom.example' });
    const stored = { enabled: true, botId: 'bot', secret: 'abc', wsUrl: 'wss://wecom.example' };
    expect(config).toEqual(stored);
  });

  it.each(['ws://wecom.example', 'https://wecom.example', 'wecom'])(
    'do not send the secret to %s',
    async (wsUrl) => {
      const change = settings.save({ enabled: true, botId: 'bot', secret: 'abc', wsUrl });
      await expect(change).rejects.toThrow('WECOM_BOT_URL_INVALID');
    },
  );

  it('come from the bot that an administrator has created', () =>
    runWithTestIdentity(async () => {
      const { scode } = await settings.startCreation();
      expect(await settings.pollCreation(scode)).toEqual({ status: 'pending' });
      isCreated = true;
      expect(await settings.pollCreation(scode)).toEqual({ status: 'success' });
      expect(config).toEqual({ enabled: true, botId: 'new', secret: 'xyz' });
    }));
});
