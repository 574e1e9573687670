import { Sparkles } from 'lucide-react';
import { ChannelMark } from '#renderer/platform/im-channels/channel-mark.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isAssistantMessage } from '#shared/messages/foreign-messages.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';

/** Who wrote a message, if not the user in this application. */
export interface MessageOrigin {
  /** The chat platform that has delivered it. The user's personal assistant writes without one. */
  channelId?: string;
  senderName: string;
}

export function readMessageOrigin(metadata: MessageMetadata): MessageOrigin | undefined {
  if (isAssistantMessage(metadata)) return { senderName: t('chat.yourAssistant') };
  const { source, channelId, senderName } = metadata;
  if (source !== 'channel' || typeof channelId !== 'string') return undefined;
  return { channelId, senderName: typeof senderName === 'string' ? senderName : '' };
}

/** Says who wrote the message below, and in which application. */
export function MessageOriginLine({ channelId, senderName }: MessageOrigin) {
  const channel = channelId && channelNameOf(channelId);
  const name = senderName && channel ? t('channels.chat.from', { name: senderName, channel }) : '';
  return (
    <p className="mb-1 flex items-center gap-1.5 text-small text-muted">
      {channelId ? (
        <ChannelMark channelId={channelId} size={14} />
      ) : (
        <Sparkles size={14} aria-hidden />
      )}
      {name || channel || senderName}
    </p>
  );
}
