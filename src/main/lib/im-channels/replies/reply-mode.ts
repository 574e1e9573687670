import type { ChannelConfig } from '../framework/plugins/channel-plugin.ts';
import type { ReplyMode } from './reply-watch.ts';

/** Names the variable with the client id of the application that gets only complete answers. */
export const TAMBLO_FINAL_ONLY_CLIENT_ID_ENV = 'DEVIZOVEV_TAMBLO_FINAL_ONLY_CLIENT_ID';

const tambloChannels: readonly string[] = ['tamblo', 'tamblo-global', 'corp-tamblo'];

export function resolveChannelReplyMode(
  channelId: string,
  config: ChannelConfig | undefined,
  environment: NodeJS.ProcessEnv = process.env,
): ReplyMode {
  const finalOnlyId = environment[TAMBLO_FINAL_ONLY_CLIENT_ID_ENV]?.trim();
  const clientId = typeof config?.clientId === 'string' ? config.clientId.trim() : '';
  const isFinalOnly =
    tambloChannels.includes(channelId) && clientId !== '' && clientId === finalOnlyId;
  return isFinalOnly ? 'final-only' : 'progressive';
}
