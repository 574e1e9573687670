import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { AgentQuestion } from './agent-questions.tsx';

interface QuestionDialogProps {
  question: AgentQuestion;
  onAnswer: (isApproved: boolean) => void;
}

/** Asks one question until its time is up. Closing the dialog refuses. */
export default function QuestionDialog({ question, onAnswer }: QuestionDialogProps) {
  const seconds = useSecondsUntil(question.expiresAt);
  const isNavigation = 'breadcrumb' in question;
  const { title, text, action } = describe(question);
  const refuse = (): void => onAnswer(false);
  return (
    <Dialog
      isOpen
      onClose={refuse}
      title={title}
      footer={
        <div className="flex w-full animate-settle flex-wrap items-center justify-end gap-2">
          <span role="timer" className="flex-1 text-small text-muted tabular-nums">
            {t('selfControl.countdown', { count: seconds })}
          </span>
          <Button onClick={refuse}>{t(isNavigation ? 'selfControl.stay' : 'common.cancel')}</Button>
          <Button kind="primary" onClick={() => onAnswer(true)}>
            {action}
          </Button>
        </div>
      }
    >
      {/* The user may be typing when the dialog appears, so no button gets the focus. */}
      <div
        ref={focusOnce}
        tabIndex={-1}
        className="selectable flex flex-col gap-3 wrap-anywhere outline-none"
      >
        <p>{text}</p>
        {isNavigation ? (
          <p className="font-medium">{question.breadcrumb.join(' › ')}</p>
        ) : (
          question.details.length > 0 && (
            <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
              {question.details.map(({ label, value }) => (
                <div key={label} className="contents">
                  <dt className="text-muted">{label}</dt>
                  <dd>{value}</dd>
                </div>
              ))}
            </dl>
          )
        )}
      </div>
    </Dialog>
  );
}

function describe(question: AgentQuestion): { title: string; text: string; action: string } {
  if ('breadcrumb' in question) {
    return {
      title: t('selfControl.open.title'),
      text: t('selfControl.open.text'),
      action: t('selfControl.open.action'),
    };
  }
  const { action, subject, name } = question;
  return {
    title: t(`selfControl.${action}.title`, { name }),
    text: t(`selfControl.${subject}.text`),
    action: t(`selfControl.${action}.action`),
  };
}

function focusOnce(element: HTMLElement | null): void {
  element?.focus();
}

function useSecondsUntil(time: number): number {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return Math.max(0, Math.ceil((time - now) / 1000));
}
