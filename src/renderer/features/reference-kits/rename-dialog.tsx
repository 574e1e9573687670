import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { referenceKitDisplayName } from '#shared/reference-kits/names.ts';
import { kitFailureTexts, readResult } from './kit-results.ts';
import type { NamedKit } from './use-kit-actions.tsx';

export function RenameDialog({ kit, onClose }: { kit: NamedKit; onClose: () => void }) {
  const { referenceKits } = useRpc();
  const queryClient = useQueryClient();
  const language = useAtomValue(languageAtom);
  const [nameDisplay, setNameDisplay] = useState(() => referenceKitDisplayName(kit, language));
  const [description, setDescription] = useState(kit.description);
  const save = useMutation({
    async mutationFn() {
      const result = await referenceKits.rename.mutate({
        name: kit.id,
        nameDisplay: nameDisplay.trim(),
        description: description.trim(),
      });
      readResult(result);
      queryClient.setQueryData(referenceKits.list.queryKey(), result);
      await queryClient.invalidateQueries(referenceKits.detail.queryFilter());
    },
    onSuccess: onClose,
  });
  return (
    <FormDialog
      title={t('referenceKits.rename.title')}
      action={t('referenceKits.save')}
      isBusy={save.isPending}
      canSubmit={nameDisplay.trim() !== ''}
      error={save.error ? failureText(save.error, kitFailureTexts) : undefined}
      onSubmit={() => save.mutate()}
      onClose={onClose}
    >
      <TextField
        label={t('referenceKits.name')}
        value={nameDisplay}
        maxLength={100}
        onChange={({ target }) => setNameDisplay(target.value)}
      />
      <TextArea
        label={t('referenceKits.description')}
        value={description}
        maxLength={2000}
        rows={3}
        onChange={({ target }) => setDescription(target.value)}
      />
    </FormDialog>
  );
}
