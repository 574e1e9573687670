import type { BuiltinChannelId } from '#shared/im-channels/channels.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { t } from '../locale/t.ts';

const names: Readonly<Record<BuiltinChannelId, LabelKey>> = {
  slack: 'channels.slack.label',
  msteams: 'channels.msteams.label',
  feishu: 'channels.feishu.label',
  lark: 'channels.lark.label',
  tamblo: 'channels.tamblo.label',
  'tamblo-global': 'channels.tambloGlobal.label',
  'corp-tamblo': 'channels.corpTamblo.label',
  'wecom-bot': 'channels.wecomBot.label',
  wecom: 'channels.wecom.label',
  weixin: 'channels.weixin.label',
  whatsapp: 'channels.whatsapp.label',
  dorpa: 'channels.dorpa.label',
};

/** Returns the name of a chat platform. One that a customer's profile adds is known by its id. */
export function channelNameOf(channelId: string): string {
  const name = names[channelId as BuiltinChannelId] as LabelKey | undefined;
  return name ? t(name) : channelId;
}

/** Returns what a conversation is called in lists. One that the platform does not name has the platform's name. */
export function formatImChatName(name: string | null, channelId: string): string {
  return name?.trim() || channelNameOf(channelId);
}
