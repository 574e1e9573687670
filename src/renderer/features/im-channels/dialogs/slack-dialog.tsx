import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Step, Steps } from '#renderer/platform/design/steps.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { AccessChoice } from '../access-choice.tsx';
import { channelFailures } from '../channel-failures.ts';
import { useRefreshChannels } from '../use-refresh-channels.ts';

const tokenPrefixes = { botToken: 'xoxb-', appToken: 'xapp-' };

type TokenName = keyof typeof tokenPrefixes;

/** Explains how to create the Slack app, and connects it. */
export function SlackDialog({ onClose }: { onClose: () => void }) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const { data: config } = useSuspenseQuery(channels.getSlackConfig.queryOptions());
  const { data: app } = useSuspenseQuery(channels.getSlackAppManifest.queryOptions());
  const [tokens, setTokens] = useState({ botToken: '', appToken: '' });
  const [accessPolicy, setAccessPolicy] = useState(config?.accessPolicy ?? 'pairing');
  const [errors, setErrors] = useState<Partial<Record<TokenName, string>>>({});
  const isStored = { botToken: config?.hasBotToken, appToken: config?.hasAppToken };
  const save = useMutation({
    ...channels.saveSlackConfig.mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess(result) {
      if (!result.success) {
        if (result.field) setErrors({ [result.field]: result.error });
        else toast.error(result.error);
        return;
      }
      await refresh();
      toast.success(t('channels.slack.saved', { team: result.teamName, bot: result.botName }), {
        description: accessPolicy === 'pairing' ? t('channels.slack.savedPairingHint') : undefined,
      });
      onClose();
    },
    onError: (error) => showErrorToast(error, channelFailures),
  });
  const submit = (): void => {
    const wrong = findWrongTokens(tokens, isStored);
    setErrors(Object.fromEntries(wrong.map((name) => [name, t(`channels.slack.${name}.invalid`)])));
    if (wrong.length > 0) return;
    save.mutate({
      enabled: true,
      botToken: tokens.botToken.trim() || undefined,
      appToken: tokens.appToken.trim() || undefined,
      accessPolicy,
    });
  };
  const renderField = (name: TokenName) => (
    <div className="w-full max-w-lg">
      <TextField
        type="password"
        autoComplete="off"
        label={t(`channels.slack.${name}`)}
        hint={isStored[name] ? t('channels.storedSecret') : undefined}
        value={tokens[name]}
        error={errors[name]}
        onChange={(event) => setTokens({ ...tokens, [name]: event.target.value })}
      />
    </div>
  );
  const access = <AccessChoice value={accessPolicy} onChange={setAccessPolicy} />;
  return (
    <FormDialog
      width="wide"
      title={t('channels.slack.label')}
      description={
        config?.teamName && config.botName
          ? t('channels.slack.connectedAs', { team: config.teamName, bot: config.botName })
          : t('channels.slack.text')
      }
      action={t(config ? 'channels.save' : 'channels.connect')}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      {config && access}
      <Steps>
        <Step
          text={t('channels.slack.create')}
          link={{ label: t('channels.slack.create.open'), url: app.createAppUrl }}
        >
          <Manifest text={app.manifest} />
        </Step>
        <Step text={t('channels.slack.install')}>{renderField('botToken')}</Step>
        <Step text={t('channels.slack.appToken.step')}>{renderField('appToken')}</Step>
      </Steps>
      {!config && access}
    </FormDialog>
  );
}

/** Returns which tokens cannot be right. An empty field keeps the stored token. */
function findWrongTokens(
  tokens: Record<TokenName, string>,
  isStored: Partial<Record<TokenName, boolean>>,
): TokenName[] {
  return (['botToken', 'appToken'] as const).filter((name) => {
    const token = tokens[name].trim();
    return token === '' ? !isStored[name] : !token.startsWith(tokenPrefixes[name]);
  });
}

/** Slack's page takes the manifest from its address, but may lose it while the user signs in. */
function Manifest({ text }: { text: string }) {
  return (
    <details className="w-full text-small">
      <summary className="text-muted">{t('channels.slack.manifest')}</summary>
      <p className="mt-2">{t('channels.slack.manifest.text')}</p>
      <div className="mt-2 flex items-start gap-1">
        <pre className="selectable max-h-48 min-w-0 flex-1 overflow-auto rounded-control bg-sunken p-2">
          {text}
        </pre>
        <CopyButton text={() => text} label={t('channels.slack.manifest.copy')} />
      </div>
    </details>
  );
}
