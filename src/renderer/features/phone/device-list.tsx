import { useMutation } from '@tanstack/react-query';
import { Monitor, Pencil, Smartphone, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { DeviceView } from '#shared/device-sync/gateway-frames.ts';
import { formatDeviceLastSeen } from './device-last-seen.ts';

interface DeviceListProps {
  devices: readonly DeviceView[];
  ownDeviceId: string | null;
  onChanged: () => Promise<void>;
}

/** Lists the user's phones and computers, which they can rename and remove. */
export function DeviceList({ devices, ownDeviceId, onChanged }: DeviceListProps) {
  return (
    <List label={t('phone.devices')}>
      {devices.map((device) => (
        <DeviceRow
          key={device.deviceId}
          device={device}
          isOwn={device.deviceId === ownDeviceId}
          onChanged={onChanged}
        />
      ))}
    </List>
  );
}

interface DeviceRowProps {
  device: DeviceView;
  isOwn: boolean;
  onChanged: () => Promise<void>;
}

function DeviceRow({ device, isOwn, onChanged }: DeviceRowProps) {
  const { deviceId, deviceName: name, kind, presence, lastOnlineAt, lastOfflineAt } = device;
  const { phone } = useRpc();
  const [isRenaming, setIsRenaming] = useState(false);
  const remove = useMutation({ ...phone.removeDevice.mutationOptions(), onSettled: onChanged });
  const isOnline = presence === 'online';
  const lastSeen = Math.max(lastOnlineAt, lastOfflineAt);
  const ask = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('phone.device.remove.title', { name }),
      text: t(`phone.device.remove.${kind}`),
      action: t('phone.device.remove.action'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate({ deviceId });
  };
  const describe = (): string => {
    const label = t(isOwn ? 'phone.device.own' : `phone.device.${kind}`);
    if (isOnline) return t('phone.device.online', { kind: label });
    if (lastSeen === 0) return t('phone.device.never', { kind: label });
    return t('phone.device.lastSeen', { kind: label, time: formatDeviceLastSeen(lastSeen, t) });
  };
  return (
    <ListRow
      icon={kind === 'phone' ? Smartphone : Monitor}
      title={name}
      text={<Status tone={isOnline ? 'ok' : 'off'}>{describe()}</Status>}
    >
      <span className="flex shrink-0 gap-1">
        <IconButton
          icon={Pencil}
          label={t('phone.device.rename', { name })}
          onClick={() => setIsRenaming(true)}
        />
        {!isOwn && (
          <IconButton
            icon={Trash2}
            label={t('phone.device.remove', { name })}
            onClick={() => void ask()}
          />
        )}
      </span>
      {isRenaming && (
        <RenameDialog device={device} onRenamed={onChanged} onClose={() => setIsRenaming(false)} />
      )}
    </ListRow>
  );
}

interface RenameDialogProps {
  device: DeviceView;
  onRenamed: () => Promise<void>;
  onClose: () => void;
}

function RenameDialog({ device, onRenamed, onClose }: RenameDialogProps) {
  const { phone } = useRpc();
  const [name, setName] = useState(device.deviceName);
  const rename = useMutation({
    ...phone.renameDevice.mutationOptions(),
    async onSuccess() {
      await onRenamed();
      onClose();
    },
  });
  return (
    <FormDialog
      title={t('phone.device.rename', { name: device.deviceName })}
      action={t('phone.device.rename.action')}
      isBusy={rename.isPending}
      canSubmit={name.trim() !== ''}
      onSubmit={() => rename.mutate({ deviceId: device.deviceId, name })}
      onClose={onClose}
    >
      <TextField
        label={t('phone.device.name')}
        value={name}
        maxLength={64}
        onChange={({ target }) => setName(target.value)}
      />
    </FormDialog>
  );
}
