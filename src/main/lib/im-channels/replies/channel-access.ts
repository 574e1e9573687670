import type { ChannelManager } from '../framework/runtime/channel-manager.ts';

/** What the replies need from the channel manager. */
export type ReplyChannels = Pick<
  ChannelManager,
  'getConfig' | 'getPlugin' | 'getStatus' | 'runWithChannelContext' | 'sendFinal'
>;
