import type { CheckedMessage } from '#main/lib/security/checks/submission-checks.ts';
import { submitWithSensitiveCheck as runSensitiveCheck } from '#main/lib/security/sensitive-data.ts';
import {
  containsCheckedAnnotationParts,
  extractAnnotationSubmission,
} from '#shared/messages/annotations/submission.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { markCheckedAnnotationInput } from '../turns/accept-turn-input.ts';

type SubmissionKind = 'create-chat' | 'submit-message';

interface AnnotatedInput extends CheckedMessage {
  userMessageId?: string;
  /** The id that a draft reserved for the first message of its task. */
  submissionId?: string;
  userMessageParts?: readonly UserMessagePart[];
  /** The first message of a chat that is being created. It is used if `userMessageParts` is absent. */
  initialMessageParts?: readonly UserMessagePart[];
}

/** Inspects an input before it is submitted. It may pass on a masked copy, or throw to stop the submission. */
export type SensitiveCheck = <Input extends AnnotatedInput, Result>(
  kind: SubmissionKind,
  input: Input,
  proceed: (input: Input) => Promise<Result>,
) => Promise<Result>;

/** Returns the check for a message from the composer. `owner` names the page that has sent it. */
export function createComposerCheck(owner?: string): SensitiveCheck {
  return (_kind, input, proceed) => runSensitiveCheck(input, { origin: 'local', owner }, proceed);
}

/**
 * Validates an input's annotations before and after the sensitive-data check, and marks them as checked. The
 * session service accepts annotation parts only with that mark.
 */
export async function submitWithAnnotationCheck<Input extends AnnotatedInput, Result>(
  kind: SubmissionKind,
  input: Input,
  { submitWithSensitiveCheck }: { submitWithSensitiveCheck?: SensitiveCheck },
  submit: (input: Input) => Promise<Result>,
): Promise<Result> {
  validateAnnotations(input);
  const { userMessageId, submissionId } = input;
  const takesReservedId = kind === 'create-chat' && !userMessageId && submissionId;
  const identified = takesReservedId ? { ...input, userMessageId: submissionId } : input;
  const proceed = (checked: Input): Promise<Result> => {
    const parts = validateAnnotations(checked);
    if (parts) markCheckedAnnotationInput(parts);
    return submit(checked);
  };
  return submitWithSensitiveCheck?.(kind, identified, proceed) ?? proceed(identified);
}

/** Returns the input's parts if they contain annotations. Throws if those are malformed. */
function validateAnnotations(input: AnnotatedInput): readonly UserMessagePart[] | undefined {
  const parts = input.userMessageParts ?? input.initialMessageParts;
  if (!parts || !containsCheckedAnnotationParts(parts)) return undefined;
  extractAnnotationSubmission(parts);
  return parts;
}
