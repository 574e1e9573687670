import { extractAnnotationSubmission } from '#shared/messages/annotations/submission.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { markCheckedAnnotationInput } from '../turns/accept-turn-input.ts';

interface AnnotatedInput {
  userMessageParts?: readonly UserMessagePart[];
}

/** Inspects an input before it is submitted. It may pass on a masked copy, or throw to stop the submission. */
export type SensitiveCheck = <Input extends AnnotatedInput, Result>(
  input: Input,
  proceed: (input: Input) => Promise<Result>,
) => Promise<Result>;

/**
 * Validates an input's annotations before and after the sensitive-data check, and marks them as checked. The
 * session service accepts annotation parts only with that mark.
 */
export async function submitWithAnnotationCheck<Input extends AnnotatedInput, Result>(
  input: Input,
  submit: (input: Input) => Promise<Result>,
  checkSensitiveData: SensitiveCheck = (unchanged, proceed) => proceed(unchanged),
): Promise<Result> {
  validateAnnotations(input);
  return checkSensitiveData(input, (checked) => {
    const parts = validateAnnotations(checked);
    if (parts) markCheckedAnnotationInput(parts);
    return submit(checked);
  });
}

/** Returns the input's parts if they contain annotations. Throws if those are malformed. */
function validateAnnotations({
  userMessageParts: parts,
}: AnnotatedInput): readonly UserMessagePart[] | undefined {
  if (!parts?.some(({ type }) => type.startsWith('data-annotation'))) return undefined;
  extractAnnotationSubmission(parts);
  return parts;
}
