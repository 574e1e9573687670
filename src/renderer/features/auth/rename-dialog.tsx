import { useMutation } from '@tanstack/react-query';
import { atom, getDefaultStore, useAtom } from 'jotai';
import { useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useIdentityReading, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { maxDisplayNameLength } from '#shared/identity.ts';

const isRenamingAtom = atom(false);

export function openRenameDialog(): void {
  getDefaultStore().set(isRenamingAtom, true);
}

/** Keeps the dialog outside the sidebar, which is unmounted when the window becomes narrow. */
export function RenameDialogHost() {
  const [isOpen, setIsOpen] = useAtom(isRenamingAtom);
  const reading = useIdentityReading();
  if (!isOpen || reading.kind !== 'known') return null;
  return <RenameDialog name={reading.account.username ?? ''} onClose={() => setIsOpen(false)} />;
}

/** Lets the user change the name by which the application addresses them. */
function RenameDialog({ name, onClose }: { name: string; onClose: () => void }) {
  const { rpc } = usePageSession();
  const rename = useMutation({ ...rpc.auth.rename.mutationOptions(), onSuccess: onClose });
  const [draft, setDraft] = useState(name);
  const isBlank = draft.trim() === '';
  return (
    <FormDialog
      title={t('auth.rename.title')}
      action={t('auth.rename.save')}
      isBusy={rename.isPending}
      onSubmit={() => !isBlank && rename.mutate({ name: draft })}
      onClose={onClose}
    >
      <TextField
        label={t('auth.rename.label')}
        value={draft}
        error={isBlank ? t('auth.rename.required') : undefined}
        maxLength={maxDisplayNameLength}
        autoFocus
        onFocus={(event) => event.target.select()}
        onChange={(event) => setDraft(event.target.value)}
      />
    </FormDialog>
  );
}
