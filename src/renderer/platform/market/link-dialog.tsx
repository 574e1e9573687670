import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { TextField } from '../design/field.tsx';
import { FormDialog } from '../design/form-dialog.tsx';
import { t } from '../locale/t.ts';
import { downloadFailureText } from './extension-failures.ts';
import { readExtensionLink } from './extension-link.ts';

interface LinkDialogProps<Downloaded> {
  download: (address: { url: string }) => Promise<Downloaded>;
  onDownloaded: (result: Downloaded) => void | Promise<void>;
  /** Called with the link to something that another user has shared. */
  onShared: (shareId: string) => void;
  onClose: () => void;
  /** The text for a failure without a known reason. */
  failure: LabelKey;
}

/** Asks for the link of a skill or plugin, and downloads the package that it leads to. */
export function LinkDialog<Downloaded>(props: LinkDialogProps<Downloaded>) {
  const { onDownloaded, onShared, onClose, failure } = props;
  const [text, setText] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const link = readExtensionLink(text);
  const download = useMutation({
    meta: { showsFailure: true },
    mutationFn: props.download,
    onSuccess: (result) => {
      onClose();
      return onDownloaded(result);
    },
  });
  const submit = (): void => {
    setIsChecked(true);
    if (link?.kind === 'package') download.mutate({ url: link.url });
    if (link?.kind !== 'share') return;
    onClose();
    onShared(link.shareId);
  };
  return (
    <FormDialog
      title={t('skills.link.title')}
      description={t('skills.link.text')}
      action={t('skills.link.continue')}
      isBusy={download.isPending}
      error={download.error ? downloadFailureText(download.error, failure) : undefined}
      onClose={onClose}
      onSubmit={submit}
    >
      <TextField
        label={t('skills.link.address')}
        placeholder="https://"
        spellCheck={false}
        error={isChecked && !link ? t('skills.link.invalid') : undefined}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
    </FormDialog>
  );
}
