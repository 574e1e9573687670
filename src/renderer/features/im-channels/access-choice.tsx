import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { AccessPolicy } from '#shared/im-channels/channels.ts';

interface AccessChoiceProps {
  value: AccessPolicy;
  onChange: (value: AccessPolicy) => void;
}

/** Lets the user choose who may write to the agent. */
export function AccessChoice({ value, onChange }: AccessChoiceProps) {
  const choices = (['pairing', 'open'] as const).map((policy) => ({
    value: policy,
    title: t(`channels.access.${policy}`),
    text: t(`channels.access.${policy}.text`),
  }));
  return (
    <div className="w-full">
      <p className="mb-2 font-medium">{t('channels.access')}</p>
      <RadioList label={t('channels.access')} value={value} choices={choices} onChange={onChange} />
    </div>
  );
}
