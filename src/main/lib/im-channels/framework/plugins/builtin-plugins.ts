import type { ImChannels } from '../../im-channels.ts';
import { createDorpaChannel } from '../../dorpa/plugin.ts';
import { createFeishuPlugin } from '../../feishu/plugin.ts';
import { createTambloPlugin, type TambloChannelId } from '../../tamblo/plugin.ts';
import { createWecomBotPlugin } from '../../wecom/bot/plugin.ts';
import { createWeixinPlugin } from '../../weixin/plugin.ts';
import { createWhatsAppPlugin } from '../../whatsapp/plugin.ts';
import type { ChannelPluginDefinition } from './channel-plugin.ts';
import { createTeamsPlugin } from '../../msteams/plugin.ts';
import { createSlackPlugin } from '../../slack/plugin.ts';

/**
 * Creates the plugins that the application brings, in the order in which they register. Creating one loads no
 * code of its platform.
 */
export const builtinPlugins: readonly ((channels: ImChannels) => ChannelPluginDefinition)[] = [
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
  return ({ channelManager }: ImChannels) =>
    createTambloPlugin(id, { readConfig: (channelId) => channelManager.getConfig(channelId) });
}
