import type { AccessPolicy } from '#shared/im-channels/channels.ts';
import type { ChannelConfig } from '../framework/plugins/channel-plugin.ts';

export interface FeishuConfig {
  enabled: boolean;
  appId: string;
  appSecret: string;
  accessPolicy: AccessPolicy;
  botName?: string;
  /** The form of answers. Other forms than cards are no longer offered. */
  messageType: string;
}

export function readFeishuConfig(config: ChannelConfig): FeishuConfig {
  const { appId, appSecret, botName, messageType } = config;
  return {
    enabled: config.enabled === true,
    appId: toText(appId),
    appSecret: toText(appSecret),
    accessPolicy: config.accessPolicy === 'open' ? 'open' : 'pairing',
    ...(typeof botName === 'string' && { botName }),
    messageType: toText(messageType) || 'card',
  };
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
