import { useMutation } from '@tanstack/react-query';
import { useId, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { maxDisplayNameLength } from '#shared/identity.ts';

/** Lets the user change the name by which the application addresses them. */
export function RenameDialog({ name, onClose }: { name: string; onClose: () => void }) {
  const { rpc } = usePageSession();
  const rename = useMutation({ ...rpc.auth.rename.mutationOptions(), onSuccess: onClose });
  const [draft, setDraft] = useState(name);
  const formId = useId();
  const isBlank = draft.trim() === '';
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('auth.rename.title')}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            type="submit"
            form={formId}
            disabled={isBlank}
            isBusy={rename.isPending}
          >
            {t('auth.rename.save')}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault();
          if (!isBlank) rename.mutate({ name: draft });
        }}
      >
        <TextField
          label={t('auth.rename.label')}
          value={draft}
          maxLength={maxDisplayNameLength}
          autoFocus
          onFocus={(event) => event.target.select()}
          onChange={(event) => setDraft(event.target.value)}
        />
      </form>
    </Dialog>
  );
}
