import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import type { ChannelFake } from '../../test/channel-behaviours.ts';
import { createTeamsPlugin } from '../plugin.ts';
import type { TeamsRuntimeOptions } from '../teams-runtime.ts';
// The plugin loads it when it starts, which would count as a test's time.
import '../teams-runtime.ts';
import { teamsBot, TeamsGatewayStandIn } from './teams-gateway-stand-in.ts';

/** Opens a gateway on this machine and a plugin that is set up for it. */
export async function openFakeTeamsChannel(
  options: Partial<TeamsRuntimeOptions> = {},
): Promise<ChannelFake & { gateway: TeamsGatewayStandIn }> {
  const gateway = await TeamsGatewayStandIn.start();
  const config: ChannelConfig = {
    enabled: true,
    appId: teamsBot.appId,
    credentialTenantId: teamsBot.tenantId,
    gatewayUrl: gateway.origin,
  };
  const pairings = {
    getRobotId: () => teamsBot.appId,
    isPairedForMessage: () => ({ paired: true }),
    addPairing() {},
  };
  return {
    gateway,
    config,
    plugin: createTeamsPlugin({
      readConfig: () => config,
      pairings: () => pairings,
      loadPassword: async () => teamsBot.appPassword,
      getAccountToken: async () => 'account-token',
      getInstanceId: () => 'computer-1',
      reconnectBaseDelayMs: 20,
      ...options,
    }),
    say: (text) => gateway.deliver('activity', { text }),
    repeat: () => gateway.repeat(),
    shown: () => gateway.messages.map(({ text }) => text),
    readQuestion() {
      const { text, attachments } = gateway.messages.at(-1)!;
      if (attachments.length === 0) return text;
      const { body } = attachments[0]!.content as { body: { inlines: { text: string }[] }[] };
      return body.flatMap(({ inlines }) => inlines.map(({ text }) => text)).join('\n');
    },
    files: () => gateway.files,
    connections: () => gateway.connections,
    cut: () => gateway.cut(),
    limitRate: () => void (gateway.rateLimitedCommands = 1),
    refuse() {
      gateway.refusal = 'The bot is not part of the conversation roster.';
    },
    close: () => gateway.close(),
  };
}
