import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  WHATSAPP_ADD_ON_LICENCE,
  type WhatsAppAddOnState,
  type WhatsAppLoginProgress,
} from '#shared/im-channels/whatsapp-set-up.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { QrDialog } from '../qr/qr-dialog.tsx';
import type { QrState } from '../qr/qr-panel.tsx';
import { useQrFlow } from '../qr/use-qr-flow.ts';
import { useRefreshChannels } from '../use-refresh-channels.ts';

const pollMs = 1000;

/** Installs the add-on for WhatsApp after the user has accepted its licence, and then links the phone. */
export function WhatsAppDialog({ onClose }: { onClose: () => void }) {
  const { channels } = useRpc();
  const { data: addOn } = useQuery({
    ...channels.getWhatsAppAddOn.queryOptions(),
    refetchInterval: ({ state }) => (state.data?.state === 'installing' ? pollMs : false),
  });
  if (addOn?.state === 'installed') return <LinkDialog onClose={onClose} />;
  return <AddOnDialog addOn={addOn} onClose={onClose} />;
}

interface AddOnDialogProps {
  addOn: Exclude<WhatsAppAddOnState, { state: 'installed' }> | undefined;
  onClose: () => void;
}

function AddOnDialog({ addOn, onClose }: AddOnDialogProps) {
  const { channels } = useRpc();
  const queryClient = useQueryClient();
  const refresh = () => queryClient.invalidateQueries(channels.getWhatsAppAddOn.queryFilter());
  const install = useMutation({
    ...channels.installWhatsAppAddOn.mutationOptions(),
    onSettled: refresh,
  });
  const cancel = useMutation({
    ...channels.cancelWhatsAppAddOn.mutationOptions(),
    onSettled: refresh,
  });
  const progress = addOn?.state === 'installing' ? addOn.progress : undefined;
  const isInstalling = install.isPending || progress !== undefined;
  const failure = addOn?.state === 'absent' && !isInstalling ? addOn.error : undefined;
  return (
    <Dialog
      isOpen
      title={t('channels.whatsapp.label')}
      onClose={onClose}
      footer={
        <>
          <Button
            isBusy={cancel.isPending}
            onClick={() => (isInstalling ? cancel.mutate() : onClose())}
          >
            {t('common.cancel')}
          </Button>
          <Button
            kind="primary"
            disabled={!addOn}
            isBusy={isInstalling}
            onClick={() => install.mutate({ acceptedLicence: true })}
          >
            {t('channels.whatsapp.addOn.install')}
          </Button>
        </>
      }
    >
      <p className="mb-4">{t('channels.whatsapp.addOn', { licence: WHATSAPP_ADD_ON_LICENCE })}</p>
      <Notice tone="warning">{t('channels.whatsapp.addOn.risk')}</Notice>
      <div role="status" className={failure ? 'mt-4 text-danger' : 'mt-4 text-muted'}>
        {isInstalling && t('channels.whatsapp.addOn.installing')}
        {failure && t(installationFailures[failure] ?? 'channels.whatsapp.addOn.failed')}
      </div>
      {isInstalling && (
        <progress
          className="mt-2 h-1.5 w-full accent-accent"
          aria-label={t('channels.whatsapp.addOn.installing')}
          value={progress ?? 0}
        />
      )}
    </Dialog>
  );
}

const installationFailures: Partial<Record<string, LabelKey>> = {
  WHATSAPP_ADD_ON_NPM_MISSING: 'channels.whatsapp.addOn.npmMissing',
};

type Answer = Extract<QrState, 'waiting' | 'connected' | 'expired' | 'error'>;

const answers: Record<WhatsAppLoginProgress['status'], Answer> = {
  waiting_scan: 'waiting',
  connected: 'connected',
  expired: 'expired',
  no_active_login: 'expired',
  failed: 'error',
};

const texts: Partial<Record<QrState, LabelKey>> = {
  connected: 'channels.whatsapp.dialog.qrConfirmed',
  expired: 'channels.whatsapp.dialog.qrExpired',
  error: 'channels.whatsapp.dialog.qrFailed',
};

function LinkDialog({ onClose }: { onClose: () => void }) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const flow = useQrFlow<{ image?: string }, Answer>({
    async start() {
      await channels.startWhatsAppLogin.mutate();
      return { code: {} };
    },
    async poll() {
      const { status, qrDataUrl: image } = await channels.pollWhatsAppLogin.mutate();
      if (status === 'connected') await refresh();
      // WhatsApp replaces the code every few seconds.
      return { answer: answers[status], pauseMs: pollMs, code: { image } };
    },
    finalAnswers: ['connected', 'expired', 'error'],
    expired: 'expired',
  });
  const text = texts[flow.state];
  const image = flow.code?.image;
  const close = (): void => {
    channels.cancelWhatsAppLogin.mutate().catch(() => {});
    onClose();
  };
  return (
    <QrDialog
      state={flow.state}
      text={text && t(text)}
      code={image ? { image } : undefined}
      appName={t('channels.whatsapp.label')}
      description={flow.state === 'connected' ? undefined : t('channels.whatsapp.dialog.text')}
      onRenew={flow.restart}
      onClose={close}
      settings={<RemoveAddOn onRemoved={close} />}
    />
  );
}

function RemoveAddOn({ onRemoved }: { onRemoved: () => void }) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const queryClient = useQueryClient();
  const remove = useMutation({
    ...channels.removeWhatsAppAddOn.mutationOptions(),
    async onSuccess() {
      onRemoved();
      await queryClient.invalidateQueries(channels.getWhatsAppAddOn.queryFilter());
      await refresh();
    },
  });
  const ask = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('channels.whatsapp.addOn.remove'),
      text: t('channels.whatsapp.addOn.remove.text'),
      action: t('channels.whatsapp.addOn.remove.action'),
    });
    if (isAgreed) remove.mutate();
  };
  return (
    <Button kind="quiet" isBusy={remove.isPending} onClick={() => void ask()}>
      {t('channels.whatsapp.addOn.remove')}
    </Button>
  );
}
