import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import * as z from 'zod';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText, type FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { CertificateChoice } from '#shared/pages/records.ts';

const failureTexts: FailureTexts = {
  'custom-certificate-invalid': 'pages.hostnames.badCertificate',
};

/** Adds a host name to a page, with a free certificate or the user's own. */
export function HostnameDialog({ domain, onClose }: { domain: string; onClose: () => void }) {
  const { pages } = useRpc();
  const queryClient = useQueryClient();
  const [hostname, setHostname] = useState('');
  const [isInvalid, setIsInvalid] = useState(false);
  const [type, setType] = useState<CertificateChoice['type']>('free');
  const [certificatePath, setCertificatePath] = useState('');
  const [privateKeyPath, setPrivateKeyPath] = useState('');
  const create = useMutation({
    ...pages.createHostname.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: () => queryClient.invalidateQueries(pages.listHostnames.queryFilter()).then(onClose),
  });
  const submit = (): void => {
    const { data } = z.hostname().safeParse(hostname.trim());
    setIsInvalid(!data);
    const certificate = type === 'free' ? { type } : { type, certificatePath, privateKeyPath };
    if (data) create.mutate({ domain, hostname: data, certificate });
  };
  return (
    <FormDialog
      title={t('pages.hostnames.add')}
      action={t('pages.hostnames.add')}
      isBusy={create.isPending}
      error={create.error ? failureText(create.error, failureTexts) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('pages.hostnames.name')}
        value={hostname}
        error={isInvalid ? t('pages.hostnames.invalid') : undefined}
        onChange={({ target }) => setHostname(target.value)}
      />
      <RadioList
        label={t('pages.hostnames.certificate')}
        value={type}
        choices={[
          { value: 'free', title: t('pages.hostnames.free') },
          { value: 'files', title: t('pages.hostnames.own') },
        ]}
        onChange={setType}
      />
      {type === 'files' && (
        <>
          <FileField
            label={t('pages.hostnames.certificateFile')}
            path={certificatePath}
            onChange={setCertificatePath}
          />
          <FileField
            label={t('pages.hostnames.keyFile')}
            path={privateKeyPath}
            onChange={setPrivateKeyPath}
          />
        </>
      )}
    </FormDialog>
  );
}

function FileField(props: { label: string; path: string; onChange: (path: string) => void }) {
  const { label, path, onChange } = props;
  const select = useMutation({
    ...useRpc().files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths: [file] }) => onChange(file?.path ?? path),
  });
  return (
    <div className="grid grid-cols-[1fr_auto] items-end gap-2">
      <TextField label={label} value={path} onChange={({ target }) => onChange(target.value)} />
      <Button onClick={() => select.mutate({ type: 'files', title: label, multiSelect: false })}>
        {t('pages.hostnames.choose')}
      </Button>
    </div>
  );
}
