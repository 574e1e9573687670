import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { ChannelStatus } from '#shared/im-channels/channels.ts';

const tones: Record<ChannelStatus, StatusTone> = {
  unconfigured: 'off',
  stopped: 'off',
  connecting: 'busy',
  connected: 'ok',
  failed: 'error',
};

/** Shows the state of a channel's connection. */
export function ChannelStatusBadge({ status }: { status: ChannelStatus }) {
  return (
    <span className="pointer-events-none shrink-0">
      <Status tone={tones[status]}>{t(`channels.status.${status}`)}</Status>
    </span>
  );
}
