import type { BuiltinChannelId } from '#shared/im-channels/channels.ts';

/** The channels that policies can name, by the channel type of the service. */
const channelsByPolicyType: Readonly<Record<string, BuiltinChannelId>> = {
  slack: 'slack',
  msteams: 'msteams',
  teams: 'msteams',
  feishu: 'feishu',
  lark: 'lark',
  tamblo: 'tamblo',
  tamblo_global: 'tamblo-global',
  corp_tamblo: 'corp-tamblo',
  wecom: 'wecom',
  wecom_bot: 'wecom-bot',
  weixin: 'weixin',
  wechat: 'weixin',
  whatsapp: 'whatsapp',
  dorpa: 'dorpa',
};

/** The channels that a policy can deny. */
export const policyChannelIds: readonly string[] = [
  ...new Set(Object.values(channelsByPolicyType)),
];

/** Returns the channels that the policy denies. Types that this version does not know are ignored. */
export function listDeniedChannels(
  policies: readonly { channelType: string; allowed?: boolean }[],
): string[] {
  const denied = policies.flatMap(({ channelType, allowed }) => {
    const channelId = allowed === false ? channelsByPolicyType[channelType] : undefined;
    return channelId ? [channelId] : [];
  });
  return [...new Set(denied)];
}
