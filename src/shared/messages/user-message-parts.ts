import * as z from 'zod';
import { extractAnnotationSubmission } from './annotations/submission.ts';
import { userMessagePartSchema } from './parts.ts';

/** A message on its way from a page to the agent. */
export const userMessagePartsSchema = z
  .array(userMessagePartSchema)
  .superRefine((parts, context) => {
    const ids = parts.flatMap((part) =>
      part.type === 'data-image' || part.type === 'data-file'
        ? (part.data.clientAttachmentId ?? [])
        : [],
    );
    if (new Set(ids).size < ids.length) context.addIssue('media_identity');
    // What it throws is not turned into an issue: as the cause of the refusal it tells the page which
    // annotation is wrong.
    extractAnnotationSubmission(parts);
  });
