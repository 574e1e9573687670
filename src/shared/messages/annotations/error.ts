import { CodedError } from '#shared/errors.ts';
import type { AnnotationInputErrorCode } from './records.ts';

/** Why the annotations of a message are refused. It names fields of ours and never what the user wrote. */
export class AnnotationInputError extends CodedError {
  declare readonly code: AnnotationInputErrorCode;
  readonly path: string;
  readonly partIndex: number | undefined;

  constructor(code: AnnotationInputErrorCode, path: string, partIndex?: number) {
    const schemaPath = annotationSchemaPath(path);
    super(code, {
      details: Object.freeze({
        kind: 'annotation_input',
        annotationCode: code,
        annotationPath: schemaPath,
        ...(partIndex !== undefined && { annotationPartIndex: String(partIndex) }),
      }),
    });
    this.message = `Invalid annotation input: ${code} at ${schemaPath}`;
    this.path = schemaPath;
    this.partIndex = partIndex;
  }
}

export type UserMessageAnnotationErrorCode =
  | 'annotation_shape'
  | 'annotation_size'
  | 'annotation_identity'
  | 'media_identity'
  | 'media_reference'
  | 'resource_media_reference'
  | 'resource_shape'
  | 'resource_identity'
  | 'image_mappings'
  | 'image_mapping_reference';

/** Annotations and the attachments of their message do not fit together. */
export class UserMessageAnnotationError extends CodedError {
  declare readonly code: UserMessageAnnotationErrorCode;

  constructor(code: UserMessageAnnotationErrorCode) {
    super(code);
  }
}

const schemaFields: ReadonlySet<string> = new Set(
  (
    'data type schemaVersion annotationId source target comment evidenceRefs uiAnchor capture version quote ' +
    'section id ref role name title description value filePath base64Data filename mediaType resourcePath ' +
    'size kind path'
  ).split(' '),
);

/** As much of a path as names fields of ours: the keys of free JSON may be anything the user wrote. */
export function annotationSchemaPath(path: string): string {
  let known = /^(?:parts|part|resources)(?=$|[.[])/.exec(path)?.[0];
  if (known === undefined) return 'parts';
  for (const [segment, field] of path.slice(known.length).matchAll(/\[\d+\]|\.([a-z_]\w*)|./gi)) {
    const isKnown = field === undefined ? segment.length > 1 : schemaFields.has(field);
    if (!isKnown) break;
    known += segment;
    if (/\.(?:value|uiAnchor|capture\.target)$/.test(known)) break;
  }
  return known;
}
