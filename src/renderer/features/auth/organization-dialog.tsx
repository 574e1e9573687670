import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

interface OrganizationDialogProps {
  /** Receives an e-mail address, a domain, or an empty text for the default service. */
  onChoose: (organization: string) => void;
  onClose: () => void;
}

/** Asks at which organisation's service the user signs in, and offers those used before. */
export function OrganizationDialog({ onChoose, onClose }: OrganizationDialogProps) {
  const { auth } = usePageServices().openRpc;
  const { data: history = [] } = useQuery(auth.listPremiumLogins.queryOptions());
  const [draft, setDraft] = useState('');
  return (
    <FormDialog
      title={t('auth.useOrganization')}
      action={t('auth.signIn')}
      isBusy={false}
      onSubmit={() => onChoose(draft)}
      onClose={onClose}
    >
      <TextField
        label={t('auth.organization.label')}
        hint={t('auth.organization.hint')}
        value={draft}
        autoFocus
        onChange={(event) => setDraft(event.target.value)}
      />
      {history.map(({ domain, email }) => (
        <Button key={domain} onClick={() => onChoose(domain)}>
          {email ? `${email} · ${domain}` : domain}
        </Button>
      ))}
    </FormDialog>
  );
}
