import { useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAccountChange } from '../accounts/use-account-connector.ts';
import { checkGoogleClient } from './client-check.ts';
import { PastedField, SetUpForm } from './set-up-form.tsx';

const googleCloud = 'https://console.cloud.google.com';
const apis = ['gmail', 'calendar-json', 'drive', 'docs', 'sheets', 'slides'];
const pages = {
  project: `${googleCloud}/projectcreate`,
  apis: `${googleCloud}/flows/enableapi?apiid=${apis.map((api) => `${api}.googleapis.com`).join(',')}`,
  consent: `${googleCloud}/auth/audience`,
  client: `${googleCloud}/auth/clients/create`,
};

interface GoogleSetUpProps {
  onSaved: () => void;
  onCancel?: () => void;
}

/** Explains how to create an OAuth client at Google, and saves it. */
export function GoogleSetUp({ onSaved, onCancel }: GoogleSetUpProps) {
  const { accountConnectors } = useRpc();
  const [pastedId, setPastedId] = useState('');
  const [pastedSecret, setPastedSecret] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const save = useAccountChange(accountConnectors.saveClient.mutationOptions());
  const { clientId, clientSecret } = checkGoogleClient(pastedId, pastedSecret);
  const submit = (): void => {
    setIsChecked(true);
    if (clientId.error || clientSecret.error) return;
    const client = { clientId: clientId.value, clientSecret: clientSecret.value };
    save.mutate({ service: 'google', client }, { onSuccess: onSaved });
  };
  const explain = (name: keyof typeof pages) => ({
    text: t(`accountConnectors.google.${name}`),
    link: { label: t(`accountConnectors.google.${name}.open`), url: pages[name] },
  });
  const fields = (
    <div className="flex w-full max-w-lg flex-col gap-3 pt-1">
      <PastedField
        label={t('accountConnectors.setUp.clientId')}
        value={pastedId}
        found={clientId}
        isChecked={isChecked}
        onChange={setPastedId}
      />
      <PastedField
        type="password"
        label={t('accountConnectors.setUp.clientSecret')}
        value={pastedSecret}
        found={clientSecret}
        isChecked={isChecked}
        onChange={setPastedSecret}
      />
    </div>
  );
  return (
    <SetUpForm
      steps={[
        explain('project'),
        explain('apis'),
        explain('consent'),
        explain('client'),
        { text: t('accountConnectors.google.paste'), children: fields },
      ]}
      isBusy={save.isPending}
      onSubmit={submit}
      onCancel={onCancel}
    />
  );
}
