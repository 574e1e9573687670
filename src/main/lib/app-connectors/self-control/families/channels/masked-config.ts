import type { ChannelConfig, ImChannelServices } from './im-channel-services.ts';

type MaskString = ImChannelServices['maskString'];

/** Returns what agents may see of a channel's configuration, or undefined if it has none. */
export function buildMaskedConfig(
  channelId: string,
  config: ChannelConfig | undefined,
  maskString: MaskString,
): Record<string, unknown> | undefined {
  if (!config) return undefined;
  const mask = (secret: unknown): string | null =>
    typeof secret === 'string' && secret ? maskString(secret) : null;
  const accessPolicy = config.accessPolicy === 'open' ? 'open' : 'pairing';
  switch (channelId) {
    case 'tamblo':
    case 'tamblo-global':
    case 'corp-tamblo':
      return {
        clientId: config.clientId ?? null,
        clientSecret: mask(config.clientSecret),
        accessPolicy,
      };
    case 'feishu':
    case 'lark':
      return {
        appId: config.appId ?? null,
        appSecret: mask(config.appSecret),
        accessPolicy,
        messageType: config.messageType ?? 'card',
        botName: config.botName ?? null,
      };
    case 'weixin':
      return { hasToken: Boolean(config.botToken), accessPolicy: 'open' };
    case 'wecom-bot':
      return { botId: config.botId ?? null, secret: mask(config.secret) };
    default:
      return { enabled: config.enabled === true };
  }
}
