import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ListedChannel } from './channel-row.tsx';
import { useChannelActions } from './use-channel-actions.ts';

interface ChannelFailureProps {
  channel: ListedChannel;
  /** Opens the channel's settings. */
  onOpen: () => void;
}

/** Says why a chat app is not connected, and offers what can help. */
export function ChannelFailure({ channel: { id, error: reason }, onOpen }: ChannelFailureProps) {
  const { restart, isRestarting } = useChannelActions(id);
  const name = channelNameOf(id);
  return (
    <Notice
      tone="warning"
      action={
        <span className="flex flex-wrap gap-2">
          <Button size="small" isBusy={isRestarting} onClick={restart}>
            {t('channels.restart')}
          </Button>
          <Button size="small" onClick={onOpen}>
            {t('channels.failed.check')}
          </Button>
        </span>
      }
    >
      {reason ? t('channels.failed', { name, reason }) : t('channels.failed.unknown', { name })}
    </Notice>
  );
}
