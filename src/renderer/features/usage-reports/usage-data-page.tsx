import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { type SubmitEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatTime } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import {
  isCollectorAddress,
  logRequestAnswerSchema,
  type UsageReportChoice,
  type UsageReportState,
} from '#shared/diagnostics/usage-reports.ts';

const statusIntervalMs = 5000;

/** Lets the user decide whether usage data is sent, and where it goes. */
export default function UsageDataPage() {
  const { usageReports } = useRpc();
  const queryClient = useQueryClient();
  const query = usageReports.get.queryOptions();
  const { data } = useSuspenseQuery({ ...query, refetchInterval: statusIntervalMs });
  const save = useMutation({
    ...usageReports.set.mutationOptions(),
    onSuccess: (state) => void queryClient.setQueryData(query.queryKey, state),
  });
  const { isOn, address, logRequests = 'ask', presetHost, audit } = data;
  const choice: UsageReportChoice = { isOn, address, logRequests };
  const isNamed = address !== '' || presetHost !== undefined;
  const audited = (['user_log', 'agent_log'] as const).filter((kind) => audit[kind]);
  return (
    <>
      <SettingsGroup>
        <SettingsRow title={t('usageReports.switch')} text={t('usageReports.switch.text')}>
          <Switch
            label={t('usageReports.switch')}
            isOn={isOn}
            onChange={(next) => save.mutate({ ...choice, isOn: next })}
          />
        </SettingsRow>
        {isOn && (
          <AddressForm
            stored={address}
            presetHost={presetHost}
            isBusy={save.isPending}
            onSave={(next) => {
              const onSuccess = () => toast.success(t('usageReports.saved'));
              save.mutate({ ...choice, address: next }, { onSuccess });
            }}
          />
        )}
        {isOn && isNamed && (
          <SettingsRow title={t('usageReports.status')}>
            <span className={data.failure ? 'text-danger' : 'text-muted'}>
              {describeStatus(data)}
            </span>
          </SettingsRow>
        )}
      </SettingsGroup>
      <SettingsGroup>
        <SettingsRow title={t('usageReports.logs')} text={t('usageReports.logs.text')}>
          <Select
            isLabelHidden
            label={t('usageReports.logs')}
            value={logRequests}
            options={logRequestAnswerSchema.options.map((value) => ({
              value,
              label: t(`usageReports.logs.${value}`),
            }))}
            onChange={(next) => save.mutate({ ...choice, logRequests: next })}
          />
        </SettingsRow>
      </SettingsGroup>
      {audited.length > 0 && (
        <SettingsGroup title={t('usageReports.audit')}>
          {audited.map((kind) => (
            <SettingsRow key={kind} title={t(`usageReports.audit.${kind}`)}>
              {null}
            </SettingsRow>
          ))}
        </SettingsGroup>
      )}
    </>
  );
}

interface AddressFormProps {
  stored: string;
  presetHost: string | undefined;
  isBusy: boolean;
  onSave: (address: string) => void;
}

function AddressForm({ stored, presetHost, isBusy, onSave }: AddressFormProps) {
  const [address, setAddress] = useState(stored);
  const [isMalformed, setIsMalformed] = useState(false);
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    const next = address.trim();
    const isValid = next === '' || isCollectorAddress(next);
    setIsMalformed(!isValid);
    if (isValid) onSave(next);
  };
  return (
    <form className="flex items-start gap-2 px-4 py-3" noValidate onSubmit={submit}>
      <div className="flex-1">
        <TextField
          type="url"
          label={t('usageReports.address')}
          placeholder="https://collector.example:4318"
          hint={
            presetHost
              ? t('usageReports.address.preset', { host: presetHost })
              : t('usageReports.address.hint')
          }
          spellCheck={false}
          value={address}
          error={isMalformed ? t('usageReports.address.malformed') : undefined}
          onChange={({ target }) => setAddress(target.value)}
        />
      </div>
      <Button type="submit" className="mt-6.5" isBusy={isBusy}>
        {t('usageReports.save')}
      </Button>
    </form>
  );
}

function describeStatus({ arrivedAt, failure }: UsageReportState): string {
  if (failure) return t('usageReports.status.failed', { reason: failure });
  if (arrivedAt === undefined) return t('usageReports.status.none');
  const time = formatTime(new Date(arrivedAt));
  return t('usageReports.status.arrived', { time });
}
