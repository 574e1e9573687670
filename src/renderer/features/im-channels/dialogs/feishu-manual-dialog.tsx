import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { CopiedValue, Step, Steps } from '#renderer/platform/design/steps.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { AccessPolicy } from '#shared/im-channels/channels.ts';
import { feishuEvents, feishuPermissions } from '#shared/im-channels/feishu-app.ts';
import { AccessChoice } from '../access-choice.tsx';
import { channelFailures } from '../channel-failures.ts';
import { useRefreshChannels } from '../use-refresh-channels.ts';

export const feishuVariants = {
  feishu: {
    config: 'getFeishuConfig',
    save: 'saveFeishuConfig',
    page: 'https://open.feishu.cn/app',
  },
  lark: { config: 'getLarkConfig', save: 'saveLarkConfig', page: 'https://open.larksuite.com/app' },
} as const;

export interface FeishuDialogProps {
  channelId: keyof typeof feishuVariants;
  onClose: () => void;
}

export interface FeishuAccess {
  accessPolicy: AccessPolicy;
  onChangeAccess: (policy: AccessPolicy) => void;
}

/** Explains how to create the bot, and connects it with its credentials. */
export function FeishuManualDialog(
  props: FeishuDialogProps & FeishuAccess & { onScan: () => void },
) {
  const { channelId, accessPolicy, onChangeAccess, onClose, onScan } = props;
  const { config: configQuery, save: saveName, page } = feishuVariants[channelId];
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const { data: config } = useSuspenseQuery(channels[configQuery].queryOptions());
  const [credentials, setCredentials] = useState<Credentials>({
    appId: config?.appId ?? '',
    appSecret: config?.appSecret ?? '',
  });
  const [isChecked, setIsChecked] = useState(false);
  const [wasSetUp] = useState(config !== null);
  const { data: statuses } = useSuspenseQuery(channels.getAllStatuses.queryOptions());
  const connection = statuses[channelId];
  const name = channelNameOf(channelId);
  const save = useMutation({
    ...channels[saveName].mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess() {
      await refresh();
      if (!wasSetUp) return;
      toast.success(t('channels.feishuDialog.saved', { name }));
      onClose();
    },
    onError: (error) => showErrorToast(error, channelFailures),
  });
  const submit = (): void => {
    setIsChecked(true);
    const appId = credentials.appId.trim();
    const appSecret = credentials.appSecret.trim();
    if (!isAppId(appId) || !appSecret) return;
    save.mutate({ enabled: true, appId, appSecret, accessPolicy });
  };
  const isNew = save.isSuccess && !wasSetUp;
  if (isNew && connection?.status === 'connected') {
    return <FinishingDialog name={name} onClose={onClose} />;
  }
  const access = <AccessChoice value={accessPolicy} onChange={onChangeAccess} />;
  return (
    <FormDialog
      width="wide"
      title={name}
      action={t(wasSetUp ? 'channels.save' : 'channels.connect')}
      isBusy={save.isPending || (isNew && connection?.status === 'connecting')}
      error={isNew && connection?.status === 'failed' ? connection.error : undefined}
      otherWay={
        <Button kind="quiet" onClick={onScan}>
          {t('channels.way.qr')}
        </Button>
      }
      onSubmit={submit}
      onClose={onClose}
    >
      {wasSetUp && access}
      <Steps>
        <Step
          text={t('channels.feishuDialog.create', { name })}
          link={{ label: t('channels.feishuDialog.create.open'), url: page }}
        />
        <Step text={t('channels.feishuDialog.permissions')}>
          <CopiedValue
            values={feishuPermissions}
            label={t('channels.feishuDialog.permissions.copy')}
          />
        </Step>
        <Step text={t('channels.feishuDialog.paste')}>
          <CredentialFields
            credentials={credentials}
            isChecked={isChecked}
            onChange={(fields) => setCredentials({ ...credentials, ...fields })}
          />
        </Step>
        {wasSetUp && <FinishingSteps name={name} />}
      </Steps>
      {!wasSetUp && access}
    </FormDialog>
  );
}

function isAppId(text: string): boolean {
  return /^cli_\w+$/.test(text.trim());
}

interface Credentials {
  appId: string;
  appSecret: string;
}

interface CredentialFieldsProps {
  credentials: Credentials;
  /** True once the user has tried to connect. */
  isChecked: boolean;
  onChange: (fields: Partial<Credentials>) => void;
}

function CredentialFields({ credentials, isChecked, onChange }: CredentialFieldsProps) {
  const { appId, appSecret } = credentials;
  return (
    <div className="flex w-full max-w-lg flex-col gap-3">
      <TextField
        label={t('channels.feishuDialog.appId')}
        autoComplete="off"
        spellCheck={false}
        value={appId}
        error={isChecked && !isAppId(appId) ? t('channels.feishuDialog.appId.invalid') : undefined}
        onChange={({ target }) => onChange({ appId: target.value })}
      />
      <TextField
        type="password"
        label={t('channels.feishuDialog.appSecret')}
        autoComplete="off"
        value={appSecret}
        error={
          isChecked && !appSecret.trim() ? t('channels.feishuDialog.appSecret.required') : undefined
        }
        onFocus={({ currentTarget }) => currentTarget.select()}
        onChange={({ target }) => onChange({ appSecret: target.value })}
      />
    </div>
  );
}

/** Says what is left to do on the platform's page once the bot is connected. */
function FinishingDialog({ name, onClose }: { name: string; onClose: () => void }) {
  return (
    <Dialog
      isOpen
      width="wide"
      title={name}
      description={t('channels.feishuDialog.rest', { name })}
      onClose={onClose}
      footer={
        <Button kind="primary" onClick={onClose}>
          {t('common.close')}
        </Button>
      }
    >
      <Steps>
        <FinishingSteps name={name} />
      </Steps>
    </Dialog>
  );
}

/** The platform accepts the persistent connection only while the bot is connected. */
function FinishingSteps({ name }: { name: string }) {
  return (
    <>
      <Step text={t('channels.feishuDialog.events')}>
        <CopiedValue values={feishuEvents} />
      </Step>
      <Step text={t('channels.feishuDialog.publish', { name })} />
    </>
  );
}
