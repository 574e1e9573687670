import { CodedError } from '#shared/errors.ts';
import type { AnnotationInputErrorCode } from './records.ts';

/** Why the annotations of a message are refused. It names fields of ours and never what the user wrote. */
export class AnnotationInputError extends CodedError {
  declare readonly code: AnnotationInputErrorCode;

  constructor(code: AnnotationInputErrorCode, path: string, partIndex?: number) {
    super(code, {
      details: {
        kind: 'annotation_input',
        annotationCode: code,
        annotationPath: path,
        ...(partIndex !== undefined && { annotationPartIndex: String(partIndex) }),
      },
    });
  }
}
