import { useId, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { Dialog } from './dialog.tsx';

interface FormDialogProps {
  title: string;
  description?: string;
  /** The label of the submit button, named after what it does. */
  action: string;
  isBusy: boolean;
  /** Why saving failed. A problem with one field belongs in that field's `error`. */
  error?: string;
  onSubmit: () => void;
  onClose: () => void;
  children: ReactNode;
}

/** The error is at the end of the form, which may be scrolled out of view. */
function reveal(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}

/** A dialog that creates or edits one thing. Enter in a field submits it. */
export function FormDialog(props: FormDialogProps) {
  const { title, description, action, isBusy, error, onSubmit, onClose, children } = props;
  const formId = useId();
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={title}
      description={description}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button type="submit" form={formId} kind="primary" isBusy={isBusy}>
            {action}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        noValidate
        className="flex flex-col gap-4 pb-1"
        onSubmit={(event) => {
          event.preventDefault();
          flushSync(onSubmit);
          // A refused form shows what is wrong, so the user can go on typing there.
          event.currentTarget.querySelector<HTMLElement>('[aria-invalid=true]')?.focus();
        }}
      >
        {children}
        {error && (
          <p ref={reveal} role="alert" className="selectable wrap-anywhere text-danger">
            {error}
          </p>
        )}
      </form>
    </Dialog>
  );
}
