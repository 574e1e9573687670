import type { ChannelMessageCapabilities } from '../plugins/channel-plugin.ts';

/** What the runtime of a platform can do. */
export interface RuntimeFlags {
  /** It can update a reply while the agent writes. */
  streaming: boolean;
  /** It shows which tools the agent uses. */
  progressUpdates: boolean;
  /** It can send files. */
  media: boolean;
}

export function deriveMessageCapabilities(
  { streaming, progressUpdates, media }: RuntimeFlags,
  hasPermissionCards: boolean,
  hasAutoReply: boolean,
): ChannelMessageCapabilities {
  const cards = [
    ['tool-progress', progressUpdates],
    ['permission', hasPermissionCards],
    ['auto-reply', hasAutoReply],
  ] as const;
  return {
    content: {
      text: true,
      markdown: true,
      richText: true,
      media: media ? ['image', 'audio', 'video', 'file'] : [],
      semanticCards: cards.flatMap(([card, isShown]) => (isShown ? [card] : [])),
    },
    live: { text: streaming, card: false },
    reply: { quote: false, thread: false },
    limits: streaming ? { minUpdateIntervalMs: 500 } : {},
    toolProgress: progressUpdates ? (streaming ? 'live-text' : 'append-summary') : 'none',
  };
}
