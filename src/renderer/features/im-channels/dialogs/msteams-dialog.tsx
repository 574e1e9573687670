import { keepPreviousData, useMutation, useQuery, useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { CopiedValue, Step, Steps } from '#renderer/platform/design/steps.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { channelFailureText } from '../channel-failures.ts';
import { useRefreshChannels } from '../use-refresh-channels.ts';
import {
  checkTeamsForm,
  keepsPassword,
  storedPasswordMask,
  type TeamsForm,
  type TeamsFormErrors,
} from './msteams-check.ts';

const azureBotPage = 'https://portal.azure.com/#create/Microsoft.AzureBot';
const failureMs = 6000;

/** Explains how to register a bot for Microsoft Teams, and saves its credentials. */
export function TeamsDialog({ onClose }: { onClose: () => void }) {
  const { channels } = useRpc();
  const { data: config } = useSuspenseQuery(channels.getMSTeamsConfig.queryOptions());
  const hasStored = config?.hasPassword ?? false;
  const [form, setForm] = useState<TeamsForm>({
    appId: config?.appId ?? '',
    tenantId: config?.credentialTenantId ?? '',
    appPassword: hasStored ? storedPasswordMask : '',
    gatewayUrl: config?.gatewayUrl ?? '',
  });
  const [isEdited, setIsEdited] = useState(false);
  const [autoApprove, setAutoApprove] = useState(config?.autoApproveGroupAdmission ?? false);
  const [errors, setErrors] = useState<TeamsFormErrors>({});
  const gatewayUrl = form.gatewayUrl.trim() || undefined;
  const { data: deployment } = useSuspenseQuery(channels.getMSTeamsSetUp.queryOptions({}));
  const needsGateway = deployment.unavailableReason !== undefined;
  const save = useSaveTeams(onClose);
  const submit = (): void => {
    const password = { hasStored, isEdited };
    const found = checkTeamsForm(form, password, needsGateway);
    setErrors(found);
    if (Object.keys(found).length > 0) return;
    save.mutate({
      enabled: true,
      appId: form.appId.trim(),
      credentialTenantId: form.tenantId.trim(),
      ...(keepsPassword(form, password)
        ? { keepExistingPassword: true }
        : { appPassword: form.appPassword.trim() }),
      gatewayUrl,
      autoApproveGroupAdmission: autoApprove,
    });
  };
  return (
    <FormDialog
      width="wide"
      title={t('channels.msteams.label')}
      description={t('channels.msteams.text')}
      action={t(config ? 'channels.save' : 'channels.connect')}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      <SetUpSteps
        form={form}
        errors={errors}
        needsGateway={needsGateway}
        onChange={(fields) => setForm({ ...form, ...fields })}
        onPasswordEdit={() => setIsEdited(true)}
      />
      <SettingsGroup>
        <SettingsRow
          title={t('channels.msteams.dialog.autoApprove')}
          text={t('channels.msteams.dialog.autoApprove.text')}
        >
          <Switch
            label={t('channels.msteams.dialog.autoApprove')}
            isOn={autoApprove}
            onChange={setAutoApprove}
          />
        </SettingsRow>
      </SettingsGroup>
    </FormDialog>
  );
}

interface SetUpStepsProps {
  form: TeamsForm;
  errors: TeamsFormErrors;
  /** True if the platform can reach this computer only through a gateway of the user's. */
  needsGateway: boolean;
  onChange: (fields: Partial<TeamsForm>) => void;
  onPasswordEdit: () => void;
}

/** Explains how to register the bot, with a field where each value belongs. */
function SetUpSteps({ form, errors, needsGateway, onChange, onPasswordEdit }: SetUpStepsProps) {
  const { channels } = useRpc();
  const gatewayUrl = form.gatewayUrl.trim() || undefined;
  const { data: setUp } = useQuery({
    ...channels.getMSTeamsSetUp.queryOptions({ gatewayUrl }),
    // The steps must not jump while the address is typed.
    placeholderData: keepPreviousData,
  });
  const bind = (name: keyof TeamsForm) => ({
    value: form[name],
    autoComplete: 'off',
    spellCheck: false,
    error: errors[name] && t(errors[name]),
    onChange: ({ target }: { target: { value: string } }) => onChange({ [name]: target.value }),
  });
  const gatewayField = (
    <TextField
      label={t('channels.msteams.dialog.gatewayUrl')}
      labelNote={needsGateway ? undefined : t('channels.optional')}
      hint={needsGateway ? undefined : t('channels.msteams.dialog.gatewayUrl.hint')}
      {...bind('gatewayUrl')}
    />
  );
  return (
    <Steps>
      {needsGateway && (
        <Step text={t('channels.msteams.gateway')}>
          <div className="w-full max-w-lg">{gatewayField}</div>
        </Step>
      )}
      <Step
        text={t('channels.msteams.bot')}
        link={{ label: t('channels.msteams.bot.open'), url: azureBotPage }}
      />
      {setUp?.messagingEndpoint && (
        <Step text={t('channels.msteams.endpoint')}>
          <CopiedValue values={[setUp.messagingEndpoint]} />
        </Step>
      )}
      <Step text={t('channels.msteams.channel')} />
      <Step text={t('channels.msteams.paste')}>
        <div className="flex w-full max-w-lg flex-col gap-3">
          <TextField label={t('channels.msteams.dialog.appId')} {...bind('appId')} />
          <TextField label={t('channels.msteams.dialog.tenantId')} {...bind('tenantId')} />
          <TextField
            type="password"
            label={t('channels.msteams.dialog.appPassword')}
            {...bind('appPassword')}
            onFocus={({ currentTarget }) => currentTarget.select()}
            onInput={onPasswordEdit}
          />
          {!needsGateway && gatewayField}
        </div>
      </Step>
    </Steps>
  );
}

/** Saves the credentials, after the user has accepted a gateway that is not the product's. */
function useSaveTeams(onSaved: () => void) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const showFailure = (text: string): void => toast.error(text, { duration: failureMs });
  const save = useMutation({
    ...channels.saveMSTeamsConfig.mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess(result, input) {
      if (result.success) {
        await refresh();
        toast.success(t('channels.msteams.dialog.saveSuccess'));
        onSaved();
        return;
      }
      const { gatewayToAccept: host } = result;
      if (!host) {
        showFailure(result.error || t('channels.msteams.dialog.saveError'));
        return;
      }
      const isAccepted = await confirm({
        title: t('channels.msteams.dialog.gateway.title', { host }),
        text: t('channels.msteams.dialog.gateway.text', { host }),
        action: t('channels.msteams.dialog.gateway.accept'),
      });
      if (isAccepted) save.mutate({ ...input, acceptedGateway: host });
    },
    onError: (error) => showFailure(channelFailureText(error, 'channels.msteams.dialog.saveError')),
  });
  return save;
}
