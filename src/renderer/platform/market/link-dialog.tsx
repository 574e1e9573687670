import { useState } from 'react';
import { TextField } from '../design/field.tsx';
import { FormDialog } from '../design/form-dialog.tsx';
import { t } from '../locale/t.ts';
import { type ExtensionLink, readExtensionLink } from './extension-link.ts';

interface LinkDialogProps {
  isBusy: boolean;
  error?: string;
  onLink: (link: ExtensionLink) => void;
  onClose: () => void;
}

/** Asks for the link of a skill or plugin. */
export function LinkDialog({ isBusy, error, onLink, onClose }: LinkDialogProps) {
  const [text, setText] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const link = readExtensionLink(text);
  return (
    <FormDialog
      title={t('skills.link.title')}
      description={t('skills.link.text')}
      action={t('skills.link.continue')}
      isBusy={isBusy}
      error={error}
      onClose={onClose}
      onSubmit={() => {
        setIsChecked(true);
        if (link) onLink(link);
      }}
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
