import { atom, getDefaultStore, useAtomValue } from 'jotai';
import { AlertDialog } from 'radix-ui';
import { useEffect, useState } from 'react';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { useReturnFocus } from './dialog-content.tsx';

interface Question {
  title: string;
  /** Explains what will happen and whether it can be undone. */
  text?: string;
  /** The label of the confirm button, which names the action. */
  action: string;
  /** The label of the cancel button. */
  cancel?: string;
  isDangerous?: boolean;
  /** Set it while the caller carries out the action, and the dialog stays open. */
  isBusy?: boolean;
  /** Set it if the user does not expect the question. A click that was meant for something else must not confirm. */
  isUnexpected?: boolean;
}

/** A click or the second half of a double click that began before the dialog appeared has ended by then. */
const surpriseLastsMs = 600;

type OpenQuestion = Question & { answer: (isAgreed: boolean) => void };

const openQuestion = atom<OpenQuestion | undefined>(undefined);

/** Shows a confirmation dialog and resolves to whether the user agreed. */
export function confirm(question: Question): Promise<boolean> {
  const store = getDefaultStore();
  cancelConfirmation();
  return new Promise((resolve) => {
    const answer = (isAgreed: boolean): void => {
      store.set(openQuestion, undefined);
      resolve(isAgreed);
    };
    store.set(openQuestion, { ...question, answer });
  });
}

/** Closes the open dialog of `confirm`, if any, as though the user had cancelled. */
export function cancelConfirmation(): void {
  getDefaultStore().get(openQuestion)?.answer(false);
}

/** Renders the dialogs of `confirm`. Each window mounts one. */
export function ConfirmHost() {
  const question = useAtomValue(openQuestion);
  return question && <ConfirmDialog question={question} />;
}

interface ConfirmDialogProps {
  /** Without an action, the dialog can only be closed. */
  question: Omit<OpenQuestion, 'action'> & { action?: string };
  onOutsideClick?: () => void;
}

/** Renders a confirmation that its caller opens and closes. Prefer `confirm`, which closes it on any answer. */
export function ConfirmDialog({ question, onOutsideClick }: ConfirmDialogProps) {
  const { title, text, action, isDangerous, isBusy, isUnexpected = false, answer } = question;
  const { cancel = t('common.cancel') } = question;
  const returnFocus = useReturnFocus();
  const [isReady, setIsReady] = useState(!isUnexpected);
  useEffect(() => {
    if (!isUnexpected) return undefined;
    const timer = setTimeout(setIsReady, surpriseLastsMs, true);
    return () => clearTimeout(timer);
  }, [isUnexpected]);
  return (
    <AlertDialog.Root open onOpenChange={(open) => open || answer(false)}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay
          className="fixed inset-0 z-50 animate-appear bg-scrim"
          onClick={onOutsideClick}
        />
        <AlertDialog.Content
          className="fixed inset-0 z-50 m-auto h-fit w-[calc(100vw-2rem)] max-w-sm animate-rise rounded-card bg-raised p-5 shadow-floating outline-none"
          onCloseAutoFocus={returnFocus}
          {...(!text && { 'aria-describedby': undefined })}
        >
          <AlertDialog.Title className="text-title font-semibold wrap-anywhere">
            {title}
          </AlertDialog.Title>
          {text && (
            <AlertDialog.Description className="mt-1 wrap-anywhere whitespace-pre-line text-muted">
              {text}
            </AlertDialog.Description>
          )}
          <div className="mt-5 flex justify-end gap-2">
            <AlertDialog.Cancel asChild>
              <Button>{cancel}</Button>
            </AlertDialog.Cancel>
            {action !== undefined && (
              <Button
                kind={isDangerous ? 'danger' : 'primary'}
                isBusy={isBusy}
                disabled={!isReady}
                onClick={() => answer(true)}
              >
                {action}
              </Button>
            )}
          </div>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
