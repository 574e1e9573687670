import { atom, getDefaultStore, useAtomValue } from 'jotai';
import { AlertDialog } from 'radix-ui';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { useReturnFocus } from './dialog-content.tsx';

interface Question {
  title: string;
  /** What will happen, and whether it can be undone. */
  text?: string;
  /** The button that goes ahead, named after what it does. */
  action: string;
  isDangerous?: boolean;
}

type OpenQuestion = Question & { answer: (isAgreed: boolean) => void };

const openQuestion = atom<OpenQuestion | undefined>(undefined);

/** Asks before something is done. Answers whether the person agreed. */
export function confirm(question: Question): Promise<boolean> {
  const store = getDefaultStore();
  store.get(openQuestion)?.answer(false);
  return new Promise((resolve) => {
    const answer = (isAgreed: boolean): void => {
      store.set(openQuestion, undefined);
      resolve(isAgreed);
    };
    store.set(openQuestion, { ...question, answer });
  });
}

/** Draws what `confirm` asks; each window has one. */
export function ConfirmHost() {
  const question = useAtomValue(openQuestion);
  return question && <ConfirmDialog question={question} />;
}

function ConfirmDialog({ question }: { question: OpenQuestion }) {
  const { title, text, action, isDangerous, answer } = question;
  const returnFocus = useReturnFocus();
  return (
    <AlertDialog.Root open onOpenChange={(open) => open || answer(false)}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay className="fixed inset-0 z-50 animate-appear bg-scrim" />
        <AlertDialog.Content
          className="fixed inset-0 z-50 m-auto h-fit w-[calc(100vw-2rem)] max-w-sm animate-rise rounded-card bg-raised p-5 shadow-floating outline-none"
          onCloseAutoFocus={returnFocus}
          {...(!text && { 'aria-describedby': undefined })}
        >
          <AlertDialog.Title className="text-title font-semibold">{title}</AlertDialog.Title>
          {text && (
            <AlertDialog.Description className="mt-1 wrap-anywhere text-muted">
              {text}
            </AlertDialog.Description>
          )}
          <div className="mt-5 flex justify-end gap-2">
            <AlertDialog.Cancel asChild>
              <Button>{t('common.cancel')}</Button>
            </AlertDialog.Cancel>
            <Button kind={isDangerous ? 'danger' : 'primary'} onClick={() => answer(true)}>
              {action}
            </Button>
          </div>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
