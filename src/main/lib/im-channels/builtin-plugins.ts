import { createDorpaChannel } from './dorpa/plugin.ts';
import { createFeishuPlugin } from './feishu/plugin.ts';
import { createTambloPlugin, type TambloChannelId } from './tamblo/plugin.ts';
import { createWecomBotPlugin } from './wecom/bot/plugin.ts';
import { createWeixinPlugin } from './weixin/plugin.ts';
import { createWhatsAppPlugin } from './whatsapp/plugin.ts';
import type { PairingManager } from './framework/pairing/pairing-manager.ts';
import type { ChannelManager } from './framework/runtime/channel-manager.ts';
import type { ChannelPluginDefinition } from './framework/plugins/channel-plugin.ts';
import { createTeamsPlugin } from './msteams/plugin.ts';
import { createSlackPlugin } from './slack/plugin.ts';

/** The services that some plugins use once they run. */
interface PluginServices {
  readonly channelManager: ChannelManager;
  readonly pairingManager: PairingManager;
}

/**
 * Creates the plugins that the application brings, in the order in which they register. Creating one loads no
 * code of its platform.
 */
export const builtinPlugins: readonly ((channels: PluginServices) => ChannelPluginDefinition)[] = [
  (channels) =>
    createTeamsPlugin({
      pairings: () => channels.pairingManager,
      readConfig: () => channels.channelManager.getConfig('msteams'),
    }),
  () => createSlackPlugin(),
  createTamblo('tamblo'),
  createTamblo('tamblo-global'),
  createTamblo('corp-tamblo'),
  () => createWecomBotPlugin(),
  () => createWeixinPlugin(),
  (channels) =>
    createWhatsAppPlugin({ readConfig: () => channels.channelManager.getConfig('whatsapp') }),
  () => createFeishuPlugin('feishu'),
  () => createFeishuPlugin('lark'),
  () => createDorpaChannel(),
];

function createTamblo(id: TambloChannelId) {
  return (channels: PluginServices) =>
    createTambloPlugin(id, {
      readConfig: (channelId) => channels.channelManager.getConfig(channelId),
    });
}
