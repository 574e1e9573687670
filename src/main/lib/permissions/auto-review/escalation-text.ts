import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { Escalation } from './review-answer.ts';

/** Adds to an approval card why automatic review has left the decision to the user. */
export function withEscalation(
  description: ApprovalDescription,
  escalation: Escalation | undefined,
  t: Translator,
): ApprovalDescription {
  if (!escalation) return description;
  const note =
    escalation.kind === 'doubt'
      ? t('permissions.review.doubt', { rationale: escalation.rationale })
      : t('permissions.review.unreviewed');
  return {
    ...description,
    // The review's words can be long, and must not push out what the application warns of.
    warning: [description.warning, note.trim()].filter(Boolean).join(' '),
  };
}
