import { Ellipsis, RotateCw, Settings, Trash2, UserRoundPlus } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { ListRow } from '#renderer/platform/design/list.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { channelMarkOf } from '#renderer/platform/im-channels/channel-marks.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ChannelStatus } from '#shared/im-channels/channels.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { ChannelStatusBadge } from './channel-status.tsx';
import { hasChannelDialog } from './dialogs/channel-dialog.tsx';
import { useChannelActions } from './use-channel-actions.ts';

export interface ListedChannel {
  id: string;
  status: ChannelStatus;
  /** Why the channel is not connected. */
  error?: string;
  /** Why the channel cannot run, for example because the organisation does not allow it. */
  denial?: string;
  /** Whether it is switched off in its settings. */
  isOff: boolean;
  /** Whether the user had connected it in an earlier version, and has to do so again. */
  isFromEarlierVersion?: boolean;
}

const purposes: Partial<Record<string, LabelKey>> = {
  slack: 'channels.purpose.slack',
  msteams: 'channels.purpose.msteams',
  feishu: 'channels.purpose.feishu',
  lark: 'channels.purpose.lark',
  tamblo: 'channels.purpose.tamblo',
  'tamblo-global': 'channels.purpose.tambloGlobal',
  'corp-tamblo': 'channels.purpose.corpTamblo',
  weixin: 'channels.purpose.weixin',
  'wecom-bot': 'channels.purpose.wecomBot',
  wecom: 'channels.purpose.wecom',
  whatsapp: 'channels.purpose.whatsapp',
  dorpa: 'channels.purpose.dorpa',
};

/** Who writes in the others is the user, or somebody whom the organisation has admitted. */
const pairingChannels: readonly string[] = [
  'slack',
  'msteams',
  'feishu',
  'lark',
  'tamblo',
  'tamblo-global',
  'corp-tamblo',
  'whatsapp',
];

interface ChannelRowProps {
  channel: ListedChannel;
  /** Opens the channel's settings. */
  onOpen: () => void;
  onInvite: () => void;
}

export function ChannelRow({ channel, onOpen, onInvite }: ChannelRowProps) {
  const { id, status, error: reason, denial, isOff, isFromEarlierVersion } = channel;
  const isDenied = denial !== undefined;
  const { restart, remove } = useChannelActions(id);
  const name = channelNameOf(id);
  const isSetUp = status !== 'unconfigured';
  const hasDialog = hasChannelDialog(id);
  const purpose = purposes[id];
  const trouble =
    status === 'connecting' && reason
      ? t('channels.retrying', { reason })
      : isFromEarlierVersion && !isSetUp
        ? t('channels.connectAgain')
        : undefined;
  const entries: MenuEntry[] = [
    ...(hasDialog && !isDenied
      ? [{ icon: Settings, label: t('channels.settings'), onSelect: onOpen }]
      : []),
    ...(status === 'connected' && pairingChannels.includes(id)
      ? [{ icon: UserRoundPlus, label: t('channels.pairingCode'), onSelect: onInvite }]
      : []),
    {
      icon: RotateCw,
      label: t('channels.restart'),
      isDisabled: isDenied || isOff,
      onSelect: restart,
    },
    { icon: Trash2, label: t('channels.delete'), isDangerous: true, onSelect: () => void remove() },
  ];
  return (
    <ListRow
      icon={channelMarkOf(id)}
      title={name}
      text={denial ?? trouble ?? (purpose && t(purpose))}
    >
      {isSetUp && <ChannelStatusBadge status={status} />}
      {isSetUp ? (
        <Menu align="end" entries={entries}>
          <IconButton icon={Ellipsis} label={t('channels.more', { name })} size="small" />
        </Menu>
      ) : (
        hasDialog && (
          <Button
            size="small"
            disabled={isDenied}
            aria-label={t('channels.setUpName', { name })}
            onClick={onOpen}
          >
            {t('channels.setUp')}
          </Button>
        )
      )}
    </ListRow>
  );
}
