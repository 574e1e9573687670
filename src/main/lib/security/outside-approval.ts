import { t } from '#main/lib/desktop/language.ts';
import type { PendingApproval } from '#shared/chat-session/interactions.ts';
import { listNotes } from '#shared/chat-session/show-approval.ts';
import { holdsSecrets } from './vault/redact-secrets.ts';

/**
 * A request for approval as phones and chat apps show it. Where nothing separates the parts, the subject comes last, because
 * a message can pretend to have other recipients.
 */
export interface OutsideApproval {
  title: string;
  /** What will change, and where it goes, in lines. */
  notes: string;
  /** The complete command, change or message. Surfaces show it as it is. */
  subject: string;
}

/**
 * Returns what a surface outside this computer shows, or undefined if the user has to decide at the computer: because the
 * request is too long, holds a secret, is not fully described, or changes the application itself.
 */
export function describeOutside(
  {
    surfaceDetails,
    toolInput,
    isWindowOnly,
  }: Pick<PendingApproval, 'surfaceDetails' | 'toolInput' | 'isWindowOnly'>,
  maxLength: number,
): OutsideApproval | undefined {
  if (isWindowOnly) return undefined;
  const { title, subject, details = [] } = surfaceDetails;
  const notes = listNotes(surfaceDetails, t);
  const isDescribed = subject !== '' || details.length > 0 || Object.keys(toolInput).length === 0;
  const whole = `${title}\n${subject}\n${notes}`;
  if (!isDescribed || whole.length > maxLength || holdsSecrets(whole)) return undefined;
  return { title, subject, notes };
}
