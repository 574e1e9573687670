import type { ChannelStatus } from '#shared/im-channels/channels.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
} from '../framework/plugins/channel-plugin.ts';
import type { DeliveryOutcome, FinalMessageRequest } from './reply-records.ts';

/** What the replies need from the channel manager. */
export interface ReplyChannels {
  getPlugin(channelId: string): ChannelPluginDefinition | null;
  getConfig(channelId: string): ChannelConfig | undefined;
  getStatus(channelId: string): ChannelStatus;
  sendFinal(request: FinalMessageRequest): Promise<DeliveryOutcome>;
  /** Runs work as the channel. Throws if the channel does not run. */
  runWithChannelContext<Result>(channelId: string, work: () => Result): Result;
}
