import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Step, Steps } from '#renderer/platform/design/steps.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { channelFailureText } from '../channel-failures.ts';
import { QrDialog } from '../qr/qr-dialog.tsx';
import { useQrFlow } from '../qr/use-qr-flow.ts';
import { useRefreshChannels } from '../use-refresh-channels.ts';

const pollPauseMs = 3000;
const codeLifetimeMs = 5 * 60_000;

/** Connects a WeCom robot: one that a scanned code creates, or one that the user has created. */
export function WecomBotDialog({ onClose }: { onClose: () => void }) {
  const { channels } = useRpc();
  const { data: config } = useSuspenseQuery(channels.getWecomBotConfig.queryOptions());
  const [isManual, setIsManual] = useState(config !== null);
  return isManual ? (
    <ManualDialog onClose={onClose} onScan={() => setIsManual(false)} />
  ) : (
    <ScanDialog onClose={onClose} onEnter={() => setIsManual(true)} />
  );
}

function ScanDialog({ onClose, onEnter }: { onClose: () => void; onEnter: () => void }) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const flow = useQrFlow<{ scode: string; authUrl: string }, 'pending' | 'success' | 'timeout'>({
    async start() {
      return { code: await channels.startWecomBotQr.mutate(), lifetimeMs: codeLifetimeMs };
    },
    async poll({ scode }) {
      const { status } = await channels.pollWecomBotQr.mutate({ scode });
      if (status === 'success') await refresh();
      return { answer: status, pauseMs: pollPauseMs };
    },
    finalAnswers: ['success', 'timeout'],
    expired: 'timeout',
  });
  const texts = {
    loading: t('channels.wecomBotDialog.qrLoading'),
    refreshed: undefined,
    waiting: t('channels.wecomBotDialog.qrWaiting'),
    pending: t('channels.wecomBotDialog.qrWaiting'),
    success: t('channels.wecomBotDialog.qrSuccess'),
    timeout: t('channels.wecomBotDialog.qrTimeout'),
    error: t('channels.wecomBotDialog.qrFailed'),
  };
  return (
    <QrDialog
      state={flow.state}
      text={texts[flow.state]}
      code={flow.code && { text: flow.code.authUrl }}
      appName={t('channels.wecomBot.label')}
      description={t('channels.wecomBotDialog.text')}
      onRenew={flow.restart}
      onClose={onClose}
      onEnterByHand={onEnter}
      settings={<AccessNote />}
    />
  );
}

/** WeCom itself decides who can write to the bot. */
function AccessNote() {
  return <p className="text-small text-muted">{t('channels.wecomBotDialog.access')}</p>;
}

function isSocketAddress(address: string): boolean {
  return URL.canParse(address) && ['ws:', 'wss:'].includes(new URL(address).protocol);
}

function ManualDialog({ onClose, onScan }: { onClose: () => void; onScan: () => void }) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const { data: config } = useSuspenseQuery(channels.getWecomBotConfig.queryOptions());
  const [botId, setBotId] = useState(config?.botId ?? '');
  const [secret, setSecret] = useState(config?.secret ?? '');
  const [wsUrl, setWsUrl] = useState(config?.wsUrl ?? '');
  const save = useMutation({
    ...channels.saveWecomBotConfig.mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess() {
      await refresh();
      toast.success(t('channels.wecomBotDialog.saved'));
      onClose();
    },
    onError: (error) =>
      toast.error(channelFailureText(error, 'channels.wecomBotDialog.saveFailed')),
  });
  const submit = (): void => {
    const input = {
      enabled: true,
      botId: botId.trim(),
      secret: secret.trim(),
      wsUrl: wsUrl.trim() || undefined,
    };
    if (!input.botId) toast.error(t('channels.wecomBotDialog.botIdRequired'));
    else if (!input.secret) toast.error(t('channels.wecomBotDialog.secretRequired'));
    else if (input.wsUrl && !isSocketAddress(input.wsUrl)) {
      toast.error(t('channels.wecomBotDialog.wsUrlInvalid'));
    } else save.mutate(input);
  };
  return (
    <FormDialog
      width="wide"
      title={t('channels.wecomBot.label')}
      action={t(config ? 'channels.save' : 'channels.connect')}
      isBusy={save.isPending}
      otherWay={
        <Button kind="quiet" onClick={onScan}>
          {t('channels.way.qr')}
        </Button>
      }
      onSubmit={submit}
      onClose={onClose}
    >
      <Steps>
        <Step text={t('channels.wecomBotDialog.create')} />
        <Step text={t('channels.wecomBotDialog.paste')}>
          <div className="flex w-full max-w-lg flex-col gap-3">
            <TextField
              label={t('channels.wecomBotDialog.botId')}
              autoComplete="off"
              spellCheck={false}
              value={botId}
              onChange={(event) => setBotId(event.target.value)}
            />
            <TextField
              type="password"
              label={t('channels.wecomBotDialog.secret')}
              autoComplete="off"
              value={secret}
              onFocus={({ currentTarget }) => currentTarget.select()}
              onChange={(event) => setSecret(event.target.value)}
            />
            <TextField
              label={t('channels.wecomBotDialog.wsUrl')}
              labelNote={t('channels.optional')}
              hint={t('channels.wecomBotDialog.wsUrl.hint')}
              spellCheck={false}
              value={wsUrl}
              onChange={(event) => setWsUrl(event.target.value)}
            />
          </div>
        </Step>
      </Steps>
      <AccessNote />
    </FormDialog>
  );
}
