import * as z from 'zod';
import { AnnotationInputError } from './annotations/error.ts';
import { extractAnnotationSubmission } from './annotations/submission.ts';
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
    try {
      extractAnnotationSubmission(parts);
    } catch (error) {
      const annotationInputError =
        error instanceof AnnotationInputError
          ? error
          : new AnnotationInputError('invalid_annotation', 'part');
      context.addIssue({
        code: 'custom',
        message: annotationInputError.message,
        params: { annotationInputError },
      });
    }
  });
