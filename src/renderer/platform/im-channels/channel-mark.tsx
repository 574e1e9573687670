import type { LucideProps } from 'lucide-react';
import { createElement } from 'react';
import { channelMarkOf } from './channel-marks.ts';

/** Draws the mark of a chat platform, like any other icon. */
export function ChannelMark({ channelId, ...props }: LucideProps & { channelId: string }) {
  return createElement(channelMarkOf(channelId), { 'aria-hidden': true, ...props });
}
