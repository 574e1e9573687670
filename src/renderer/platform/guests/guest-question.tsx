import { type KeyboardEvent, useId, useState } from 'react';
import type { GuestQuestion, GuestViewAction } from '#shared/guest-view.ts';
import { Button } from '../design/button.tsx';
import { TextField } from '../design/field.tsx';
import { t } from '../locale/t.ts';

interface GuestQuestionCardProps {
  question: GuestQuestion;
  onAnswer: (answer: Extract<GuestViewAction, { type: 'answer' }>) => void;
}

/** These questions are the application's own, in place of a text of the site. */
const texts: Partial<Record<GuestQuestion['kind'], (site: string) => string>> = {
  leave: () => t('guests.leave.text'),
  resend: (site) => t('guests.resend.text', { site }),
};

const titles: Record<GuestQuestion['kind'], (site: string) => string> = {
  alert: (site) => t('guests.says', { site }),
  confirm: (site) => t('guests.says', { site }),
  prompt: (site) => t('guests.says', { site }),
  leave: () => t('guests.leave'),
  login: (site) => t('guests.login', { site }),
  resend: () => t('guests.resend'),
};

/** Asks what a site wants to know. It covers only that site, so a site cannot block the application. */
export function GuestQuestionCard({ question, onAnswer }: GuestQuestionCardProps) {
  const { id, kind, site, text, suggestion } = question;
  const [answer, setAnswer] = useState(suggestion);
  const [password, setPassword] = useState('');
  const titleId = useId();
  const reply = (isAccepted: boolean): void =>
    onAnswer({ type: 'answer', question: id, isAccepted, text: answer, password });
  const closeOnEscape = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    event.stopPropagation();
    reply(false);
  };
  const isForm = kind === 'prompt' || kind === 'login';
  return (
    <div className="absolute inset-0 flex items-start justify-center overflow-auto bg-scrim p-4">
      <form
        role="alertdialog"
        aria-labelledby={titleId}
        className="flex w-full max-w-md flex-col gap-4 rounded-card bg-raised p-5 shadow-floating"
        onKeyDown={closeOnEscape}
        onSubmit={(event) => {
          event.preventDefault();
          reply(true);
        }}
      >
        <h2 id={titleId} className="wrap-anywhere font-semibold">
          {titles[kind](site)}
        </h2>
        <p className="selectable max-h-60 overflow-y-auto wrap-anywhere whitespace-pre-wrap">
          {texts[kind]?.(site) ?? text}
        </p>
        {isForm && (
          <TextField
            autoFocus
            label={kind === 'login' ? t('guests.login.name') : t('guests.answer')}
            isLabelHidden={kind === 'prompt'}
            value={answer}
            onChange={(event) => setAnswer(event.target.value)}
          />
        )}
        {kind === 'login' && (
          <TextField
            type="password"
            label={t('guests.login.password')}
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        )}
        <div className="flex justify-end gap-2">
          {kind !== 'alert' && (
            <Button autoFocus={kind === 'resend'} onClick={() => reply(false)}>
              {kind === 'leave' ? t('guests.leave.no') : t('common.cancel')}
            </Button>
          )}
          <Button type="submit" kind="primary" autoFocus={!isForm && kind !== 'resend'}>
            {actionOf(kind)}
          </Button>
        </div>
      </form>
    </div>
  );
}

function actionOf(kind: GuestQuestion['kind']): string {
  if (kind === 'leave') return t('guests.leave.yes');
  if (kind === 'resend') return t('guests.resend.yes');
  return kind === 'login' ? t('guests.login.yes') : t('guests.ok');
}
