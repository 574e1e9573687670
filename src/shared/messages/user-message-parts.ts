import * as z from 'zod';
import { extractAnnotationSubmission } from './annotations/submission.ts';
import { reportAsIssue } from './annotations/validate-part.ts';
import { userMessagePartSchema } from './parts.ts';

/** The parts of a message that a page submits. An annotation issue carries its error as `annotationInputError`. */
export const userMessagePartsSchema = z
  .array(userMessagePartSchema)
  .superRefine((parts, context) => {
    const ids = parts.flatMap((part) =>
      part.type === 'data-image' || part.type === 'data-file'
        ? (part.data.clientAttachmentId ?? [])
        : [],
    );
    if (new Set(ids).size < ids.length) context.addIssue('media_identity');
    reportAsIssue(context, () => extractAnnotationSubmission(parts));
  });
