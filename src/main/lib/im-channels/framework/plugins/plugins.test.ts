import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { sentOutcome } from '../platform-adapter/delivery-outcome.ts';
import { createChannelConfigFacet } from '../configuration/config-facet.ts';
import { deriveMessageCapabilities } from '../platform-adapter/message-capabilities.ts';
import type { ChannelConfig, ChannelPluginDefinition } from './channel-plugin.ts';
import { ChannelPluginRegistry } from './channel-plugin-registry.ts';
import { defineChannelPlugin } from './define-channel-plugin.ts';
import { type ProfileChannel, ProfileChannels } from '../runtime/profile-channels.ts';

function createPlugin(
  id: string,
  { streaming = false, proactiveMessaging = undefined as unknown } = {},
): ChannelPluginDefinition {
  const flags = { streaming, progressUpdates: false, media: false };
  return defineChannelPlugin({
    id,
    capabilities: { chatTypes: ['direct'], proactiveMessaging },
    config: createChannelConfigFacet({ isConfigured: () => true }),
    lifecycle: { start: async () => ({ stop() {} }) },
    message: {
      capabilities: deriveMessageCapabilities(flags, false, false),
      adapter: { sendFinal: async () => sentOutcome([]) },
    },
    security: { supportedAccessPolicies: ['pairing'], belongsToOnePerson: false },
  });
}

it('registers each channel once, if it can deliver what it declares', () => {
  const registry = new ChannelPluginRegistry({ log });
  const first = createPlugin('slack');
  const results = [first, createPlugin('slack'), createPlugin('feishu', { streaming: true })].map(
    (plugin) => registry.register(plugin),
  );
  expect(results).toEqual([true, false, false]);
  expect(registry.get('slack')).toBe(first);
  expect(registry.register(createPlugin('lark'))).toBe(true);
  expect(registry.listIds()).toEqual(['slack', 'lark']);
  expect([registry.has('feishu'), registry.get('feishu')]).toEqual([false, null]);

  const proactive = [undefined, 'true', true].map(
    (proactiveMessaging) =>
      createPlugin('x', { proactiveMessaging }).capabilities.proactiveMessaging,
  );
  expect(proactive).toEqual([false, false, true]);
});

it('adds the channels of a customer beside the built-in ones', async () => {
  const registry = new ChannelPluginRegistry({ log });
  registry.register(createPlugin('slack'));
  const configs = new Map<string, ChannelConfig>([['configured', { enabled: false }]]);
  const channel = (id: string, more: Partial<ProfileChannel> = {}): ProfileChannel => ({
    id,
    defaultEnabled: true,
    actions: { login: (context) => context.saveConfig({ enabled: true, user: 'ann' }) },
    createPlugin: () => createPlugin(id),
    ...more,
  });
  const broken = (): never => {
    throw new Error('broken');
  };
  const channels = new ProfileChannels({
    listChannels: () => [
      channel('slack'),
      channel('broken', { createPlugin: broken }),
      channel('intranet'),
      channel('configured'),
      channel('after-login', { defaultEnabled: false }),
    ],
    manager: {
      getPlugin: (id) => registry.get(id),
      register: (plugin) => registry.register(plugin),
      getConfig: (id) => configs.get(id),
      saveConfig: async (id, config) => void configs.set(id, config),
      async updateConfigOnly(id, change) {
        const config = change(configs.get(id));
        if (config) configs.set(id, config);
      },
      stopChannel: async () => {},
    },
    createLogger: () => log,
    log,
  });
  channels.registerProfileChannels();
  expect(registry.listIds()).toEqual(['slack', 'intranet', 'configured', 'after-login']);
  await channels.ensureProfileChannelDefaultConfigs();
  expect(Object.fromEntries(configs)).toEqual({
    configured: { enabled: false },
    intranet: { enabled: true },
  });

  for (const [id, action] of [
    ['slack', 'login'],
    ['intranet', 'toString'],
  ] as const) {
    expect(channels.getProfileChannelActionHandler(id, action)).toBeNull();
  }
  const login = channels.getProfileChannelActionHandler('after-login', 'login')!;
  await login.handler(login.context);
  expect(configs.get('after-login')).toEqual({ enabled: true, user: 'ann' });
});
