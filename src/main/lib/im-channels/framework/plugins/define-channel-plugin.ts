import type { ChannelPluginDefinition, ChannelPluginInput } from './channel-plugin.ts';

export function defineChannelPlugin(input: ChannelPluginInput): ChannelPluginDefinition {
  const { chatTypes, proactiveMessaging } = input.capabilities;
  return {
    ...input,
    capabilities: {
      chatTypes,
      message: input.message.capabilities,
      accessPolicies: input.security.supportedAccessPolicies,
      proactiveMessaging: proactiveMessaging === true,
    },
  };
}
