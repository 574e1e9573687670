import { type ComponentProps, useState } from 'react';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { CopiedValue } from '#renderer/platform/design/steps.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { Microsoft365OAuthConfig } from '#shared/app-connectors/microsoft-365-oauth.ts';
import { microsoft365Scopes } from '#shared/app-connectors/microsoft-365-tools.ts';
import { useAccountChange } from '../accounts/use-account-connector.ts';
import { checkMicrosoftClient } from './client-check.ts';
import { PastedField, SetUpForm } from './set-up-form.tsx';

const redirectAddress = 'http://localhost';
const registrations = '#view/Microsoft_AAD_RegisteredApps/ApplicationsListBlade';

const accountKinds = ['personal', 'organization', 'china'] as const;

type AccountKind = (typeof accountKinds)[number];

interface MicrosoftSetUpProps {
  onSaved: () => void;
  onCancel?: () => void;
}

/** Explains how to register an application at Microsoft, and saves its ids. */
export function MicrosoftSetUp({ onSaved, onCancel }: MicrosoftSetUpProps) {
  const { accountConnectors } = useRpc();
  const [kind, setKind] = useState<AccountKind>('personal');
  const [pastedId, setPastedId] = useState('');
  const [pastedDirectory, setPastedDirectory] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const isOrganization = kind !== 'personal';
  const save = useAccountChange({
    async mutationFn(client: Microsoft365OAuthConfig) {
      await accountConnectors.saveClient.mutate({ service: 'microsoft', client });
      await accountConnectors.setOrganizationMode.mutate({ isOrganization });
    },
  });
  const { clientId, directory } = checkMicrosoftClient(pastedId, pastedDirectory);
  const submit = (): void => {
    setIsChecked(true);
    if (clientId.error || (isOrganization && directory.error)) return;
    const client = {
      clientId: clientId.value,
      cloud: kind === 'china' ? ('china' as const) : ('global' as const),
      tenant: isOrganization ? directory.value : 'consumers',
    };
    save.mutate(client, { onSuccess: onSaved });
  };
  const accountKind = isOrganization ? 'organization' : 'personal';
  const fields = (
    <div className="flex w-full max-w-lg flex-col gap-3 pt-1">
      <PastedField
        label={t('accountConnectors.setUp.clientId')}
        value={pastedId}
        found={clientId}
        isChecked={isChecked}
        onChange={setPastedId}
      />
      {isOrganization && (
        <PastedField
          label={t('accountConnectors.setUp.directory')}
          value={pastedDirectory}
          found={directory}
          isChecked={isChecked}
          onChange={setPastedDirectory}
        />
      )}
    </div>
  );
  return (
    <>
      <div className="mb-4">
        <RadioList
          label={t('accountConnectors.microsoft.kind')}
          value={kind}
          onChange={setKind}
          choices={accountKinds.map((value) => ({
            value,
            title: t(`accountConnectors.microsoft.kind.${value}`),
            text: t(`accountConnectors.microsoft.kind.${value}.text`),
          }))}
        />
      </div>
      <SetUpForm
        steps={[
          ...explainRegistration(kind),
          { text: t(`accountConnectors.microsoft.paste.${accountKind}`), children: fields },
        ]}
        isBusy={save.isPending}
        onSubmit={submit}
        onCancel={onCancel}
      />
    </>
  );
}

/** Returns the steps that lead to the ids. They depend on whose account it is. */
function explainRegistration(kind: AccountKind): ComponentProps<typeof SetUpForm>['steps'] {
  const isOrganization = kind !== 'personal';
  const accountKind = isOrganization ? 'organization' : 'personal';
  return [
    {
      text: t(`accountConnectors.microsoft.register.${accountKind}`),
      link: {
        label: t('accountConnectors.microsoft.register.open'),
        url: `https://${kind === 'china' ? 'portal.azure.cn' : 'entra.microsoft.com'}/${registrations}`,
      },
    },
    {
      text: t('accountConnectors.microsoft.redirect'),
      children: (
        <CopiedValue
          values={[redirectAddress]}
          label={t('accountConnectors.microsoft.redirect.copy')}
        />
      ),
    },
    {
      text: t('accountConnectors.microsoft.rights'),
      children: (
        <>
          <CopiedValue values={microsoft365Scopes(isOrganization)} />
          {isOrganization && (
            <p className="text-small text-muted">
              {t('accountConnectors.microsoft.rights.consent')}
            </p>
          )}
        </>
      ),
    },
  ];
}
