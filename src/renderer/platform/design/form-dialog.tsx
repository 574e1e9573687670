import { useEffect, useId, useRef, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { confirm } from './confirm.tsx';
import { Dialog } from './dialog.tsx';

interface FormDialogProps {
  title: string;
  description?: string;
  /** The label of the submit button, named after what it does. */
  action: string;
  isBusy: boolean;
  /** Set it to false while there is nothing to submit. */
  canSubmit?: boolean;
  width?: 'normal' | 'wide';
  /** A quiet button at the left end, for another way to the same goal. */
  otherWay?: ReactNode;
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

/** Esc is pressed by habit, so it must not throw away what the user has entered. "Cancel" says that it does. */
export function confirmDiscard(): Promise<boolean> {
  return confirm({
    title: t('design.discard'),
    action: t('design.discard.confirm'),
    cancel: t('design.discard.cancel'),
    isDangerous: true,
  });
}

/** A dialog that creates or edits one thing. Enter in a field submits it. */
export function FormDialog(props: FormDialogProps) {
  const { title, description, action, isBusy, canSubmit = true, width, otherWay } = props;
  const { error, onSubmit, onClose, children } = props;
  const formId = useId();
  const form = useRef<HTMLFormElement>(null);
  const [isEdited, setIsEdited] = useState(false);
  const leave = async (): Promise<void> => {
    if (!isEdited || (await confirmDiscard())) onClose();
  };
  /** A refused form shows what is wrong, so the user can go on typing there. */
  const focusProblem = (): void =>
    form.current?.querySelector<HTMLElement>('[aria-invalid=true]')?.focus();
  useEffect(() => {
    if (!isBusy) focusProblem();
  }, [isBusy]);
  return (
    <Dialog
      isOpen
      onClose={() => void leave()}
      title={title}
      description={description}
      width={width}
      ignoresOutsideClicks={isEdited}
      footer={
        <>
          {otherWay && <span className="mr-auto">{otherWay}</span>}
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button type="submit" form={formId} kind="primary" isBusy={isBusy} disabled={!canSubmit}>
            {action}
          </Button>
        </>
      }
    >
      <form
        ref={form}
        id={formId}
        noValidate
        className="flex flex-col gap-4"
        onInput={() => setIsEdited(true)}
        onSubmit={(event) => {
          event.preventDefault();
          flushSync(onSubmit);
          focusProblem();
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
