import { ChannelMark } from '#renderer/platform/im-channels/channel-mark.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';

/** Where a message was written, if not in this application. */
export interface MessageOrigin {
  channelId: string;
  senderName: string;
}

/** Returns the origin of a message that a chat platform has delivered. */
export function readMessageOrigin(metadata: MessageMetadata): MessageOrigin | undefined {
  const { source, channelId, senderName } = metadata;
  if (source !== 'channel' || typeof channelId !== 'string') return undefined;
  return { channelId, senderName: typeof senderName === 'string' ? senderName : '' };
}

/** Says who wrote the message below, and in which application. */
export function MessageOriginLine({ channelId, senderName }: MessageOrigin) {
  const channel = channelNameOf(channelId);
  return (
    <p className="mb-1 flex items-center gap-1.5 text-small text-muted">
      <ChannelMark channelId={channelId} size={14} />
      {senderName ? t('channels.chat.from', { name: senderName, channel }) : channel}
    </p>
  );
}
