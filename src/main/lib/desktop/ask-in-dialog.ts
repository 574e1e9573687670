import type { Shell, ShellWindow } from '#platform/shell/api.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { listNotes, showApproval } from '#shared/chat-session/show-approval.ts';
import { t } from './language.ts';
import { getShell } from './shell.ts';

interface DialogQuestion {
  title: string;
  /** The application's own words. */
  text?: string;
  /** What somebody else has written, such as a prompt or a command. */
  request?: Pick<ApprovalDescription, 'subject' | 'details'>;
  /** The label of the button that agrees. */
  action: string;
  /** By default the focused one. */
  window?: ShellWindow;
}

/**
 * Asks a question that the user does not expect, and returns whether they agree. A request is shown like an approval in a
 * conversation, with nothing disguised.
 */
export async function askInDialog(
  { title, text, request, action, window }: DialogQuestion,
  { dialogs, windows }: Pick<Shell, 'dialogs' | 'windows'> = getShell(),
): Promise<boolean> {
  const shown = showApproval({ title, subject: '', ...request }, t);
  const answer = await dialogs.message(window ?? windows.focused() ?? null, {
    kind: 'question',
    text: shown.title,
    detail: [text, shown.subject, listNotes(shown, t)].filter(Boolean).join('\n\n'),
    buttons: [action, t('common.cancel')],
    isUnexpected: true,
  });
  return answer === 0;
}
