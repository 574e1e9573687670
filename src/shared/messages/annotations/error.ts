import { CodedError } from '#shared/errors.ts';
import type { AnnotationInputErrorCode } from './records.ts';

/** Rejects a message's annotations. It names schema fields only, never the user's content. */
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
  | 'evidence_identity'
  | 'image_mappings'
  | 'image_mapping_reference';

/** Reports that a message's annotations and attachments are inconsistent. */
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

/** Cuts a path down to its schema fields, because the keys of free JSON may be user content. */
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
