import { useMutation } from '@tanstack/react-query';
import { FileArchive } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { toolFailureText } from './use-command-line-tools.ts';

/** Adds a command-line tool from a ZIP file on the web or on this computer. */
export function AddToolDialog({ onClose, onAdded }: { onClose: () => void; onAdded: () => void }) {
  const { cliConnectors, mcp } = useRpc();
  const [address, setAddress] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const add = useMutation({
    mutationFn: async (source: 'address' | 'file') => {
      if (source === 'address') return cliConnectors.addFromAddress.mutate({ address });
      const chosen = await mcp.selectCliConnectorPackage.mutate();
      if (!chosen) return undefined;
      return String(await mcp.importCliConnectorPackage.mutate({ filePath: chosen.filePath }));
    },
    meta: { showsFailure: true },
    onSuccess(name) {
      if (name === undefined) return;
      toast.success(t('commandTools.added', { name }));
      onAdded();
    },
  });
  const submit = (): void => {
    setIsChecked(true);
    if (address.trim()) add.mutate('address');
  };
  return (
    <FormDialog
      title={t('commandTools.add')}
      description={t('commandTools.add.text')}
      action={t('commandTools.add.action')}
      isBusy={add.isPending}
      error={add.error ? toolFailureText(add.error) : undefined}
      otherWay={
        <Button kind="quiet" icon={FileArchive} onClick={() => add.mutate('file')}>
          {t('commandTools.add.file')}
        </Button>
      }
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('commandTools.add.address')}
        type="url"
        placeholder="https://"
        error={isChecked && !address.trim() ? t('commandTools.add.address.missing') : undefined}
        value={address}
        onChange={({ target }) => setAddress(target.value)}
      />
    </FormDialog>
  );
}
