import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { AccessChoice } from '../access-choice.tsx';
import { channelFailureText } from '../channel-failures.ts';
import { QrPanel, type QrState } from '../qr/qr-panel.tsx';
import { useRefreshChannels } from '../use-refresh-channels.ts';
import { type TambloChannelId, useQrPairing } from './use-qr-pairing.ts';

/** What differs between the robots that Tamblo offers. */
const variants = {
  tamblo: { config: 'getTambloConfig', save: 'saveTambloConfig', texts: 'channels.tambloDialog' },
  'tamblo-global': {
    config: 'getTambloGlobalConfig',
    save: 'saveTambloGlobalConfig',
    texts: 'channels.tambloGlobalDialog',
  },
  'corp-tamblo': {
    config: 'getCorpTambloConfig',
    save: 'saveCorpTambloConfig',
    texts: 'channels.corpTambloDialog',
  },
} as const;

/** Creates a robot at Tamblo and connects it. */
export function TambloDialog(props: { channelId: TambloChannelId; onClose: () => void }) {
  const { channelId, onClose } = props;
  const variant = variants[channelId];
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const { data: config } = useSuspenseQuery(channels[variant.config].queryOptions());
  const [accessPolicy, setAccessPolicy] = useState(config?.accessPolicy ?? 'pairing');
  const pairing = useQrPairing(channelId);
  const save = useMutation({
    ...channels[variant.save].mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess() {
      await refresh();
      toast.success(t(`${variant.texts}.saved`), {
        description:
          accessPolicy === 'pairing' ? t('channels.tambloDialog.savedPairingHint') : undefined,
      });
      onClose();
    },
    onError: (error) => toast.error(channelFailureText(error, `${variant.texts}.saveFailed`)),
  });
  const credentials = pairing.credentials ?? config;
  const submit = (): void => {
    if (credentials) {
      const { clientId, clientSecret } = credentials;
      save.mutate({ enabled: true, clientId, clientSecret, accessPolicy });
    }
  };
  const name = channelNameOf(channelId);
  const stateTexts: Partial<Record<QrState, LabelKey>> = {
    loading: 'channels.tambloDialog.qrLoading',
    waiting: `${variant.texts}.qrWaiting`,
    confirmed: 'channels.tambloDialog.qrConfirmed',
    expired: 'channels.tambloDialog.qrExpired',
    denied: 'channels.tambloDialog.qrDenied',
  };
  const stateText = stateTexts[pairing.state];
  return (
    <FormDialog
      title={name}
      description={
        config
          ? t('channels.tambloDialog.connectedAs', { id: config.clientId })
          : t('channels.tambloDialog.text')
      }
      action={t('channels.connect')}
      isBusy={save.isPending}
      canSubmit={credentials !== null}
      onSubmit={submit}
      onClose={onClose}
    >
      <QrPanel
        state={pairing.state}
        text={
          pairing.state === 'error'
            ? channelFailureText(pairing.error, 'channels.tambloDialog.qrFailed')
            : stateText && t(stateText)
        }
        code={pairing.code && { text: pairing.code.verificationUrl }}
        appName={name}
        onRenew={pairing.restart}
      />
      <AccessChoice value={accessPolicy} onChange={setAccessPolicy} />
    </FormDialog>
  );
}
