/** The channels that the application brings, in the order in which they are listed. */
export const CHANNEL_IDS = [
  'slack',
  'msteams',
  'feishu',
  'lark',
  'tamblo',
  'tamblo-global',
  'corp-tamblo',
  'wecom-bot',
  'wecom',
  'weixin',
  'whatsapp',
  'dorpa',
] as const;

export type BuiltinChannelId = (typeof CHANNEL_IDS)[number];

/** A channel's state as the pages show it. */
export type ChannelStatus = 'unconfigured' | 'stopped' | 'connecting' | 'connected' | 'failed';

/** Who may write to the agent: everybody, or only senders and groups that the user has paired. */
export type AccessPolicy = 'open' | 'pairing';

export type ConversationType = 'direct' | 'group';

export type ChannelMediaType = 'image' | 'audio' | 'video' | 'file';

/** The answers that a permission card offers. */
export type PermissionAction = 'allow' | 'deny' | 'stop';
