import { useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { AccessChoice } from '../access-choice.tsx';
import { QrDialog } from '../qr/qr-dialog.tsx';
import { useQrFlow } from '../qr/use-qr-flow.ts';
import { useRefreshChannels } from '../use-refresh-channels.ts';
import {
  type FeishuAccess,
  type FeishuDialogProps,
  FeishuManualDialog,
  feishuVariants,
} from './feishu-manual-dialog.tsx';

/** Connects a bot of Feishu or Lark: one that a scanned code creates, or one that the user has created. */
export function FeishuDialog(props: FeishuDialogProps) {
  const { channels } = useRpc();
  const { data: config } = useSuspenseQuery(
    channels[feishuVariants[props.channelId].config].queryOptions(),
  );
  const [isManual, setIsManual] = useState(config !== null);
  const [accessPolicy, setAccessPolicy] = useState(config?.accessPolicy ?? 'pairing');
  const access = { accessPolicy, onChangeAccess: setAccessPolicy };
  return isManual ? (
    <FeishuManualDialog {...props} {...access} onScan={() => setIsManual(false)} />
  ) : (
    <ScanDialog {...props} {...access} onEnter={() => setIsManual(true)} />
  );
}

function ScanDialog(props: FeishuDialogProps & FeishuAccess & { onEnter: () => void }) {
  const { channelId, accessPolicy, onChangeAccess, onClose, onEnter } = props;
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const name = channelNameOf(channelId);
  const [denial, setDenial] = useState<string>();
  const flow = useQrFlow({
    async start() {
      const code = await channels.startFeishuRegistration.mutate({ channelId });
      return { code, lifetimeMs: code.expireIn * 1000 };
    },
    async poll(code: { deviceCode: string; pollInterval: number; verificationUrl: string }) {
      const { deviceCode } = code;
      const input = { channelId, deviceCode, accessPolicy };
      const {
        status,
        error,
        pollInterval = code.pollInterval,
      } = await channels.pollFeishuRegistration.mutate(input);
      setDenial(error);
      if (status === 'confirmed') await refresh();
      return { answer: status, pauseMs: pollInterval * 1000 };
    },
    finalAnswers: ['confirmed', 'expired', 'denied'],
    expired: 'expired',
  });
  const texts = {
    loading: t('channels.tambloDialog.qrLoading'),
    refreshed: undefined,
    waiting: t('channels.feishuDialog.qrWaiting', { name }),
    confirmed: t('channels.feishuDialog.saved', { name }),
    expired: t('channels.tambloDialog.qrExpired'),
    denied: denial ?? t('channels.tambloDialog.qrDenied'),
    error: t('channels.tambloDialog.qrFailed'),
  };
  return (
    <QrDialog
      state={flow.state}
      text={texts[flow.state]}
      code={flow.code && { text: flow.code.verificationUrl }}
      appName={name}
      description={t('channels.feishuDialog.text')}
      onRenew={flow.restart}
      onClose={onClose}
      onEnterByHand={onEnter}
      settings={<AccessChoice value={accessPolicy} onChange={onChangeAccess} />}
    >
      {flow.state === 'confirmed' && accessPolicy === 'pairing' && (
        <p className="text-muted">{t('channels.tambloDialog.savedPairingHint')}</p>
      )}
    </QrDialog>
  );
}
