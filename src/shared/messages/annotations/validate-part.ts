import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import {
  createJsonBudget,
  findJsonFault,
  hasOnlyDataMembers,
  isJsonSafeValue,
  type JsonBudget,
} from '#shared/messages/json-limits.ts';
import { AnnotationInputError } from './error.ts';
import {
  type AnnotationInputErrorCode,
  type AnnotationPart,
  type AnnotationResource,
  type AnnotationResourcePart,
  annotationResourceSchema,
  annotationSchema,
  type LegacyAnnotation,
  legacyAnnotationSchema,
  MAX_ANNOTATION_BYTES,
} from './records.ts';

// These checks look at one part alone. `submission.ts` checks how the parts of a message refer to each other.

type Part = AnnotationPart | AnnotationResourcePart;

/** Returns whether the value is a well-formed annotation part in the legacy format. It runs no getters. */
export function isSafeLegacyAnnotation(
  value: unknown,
): value is AnnotationPart & { data: LegacyAnnotation } {
  if (!isJsonSafeValue(value) || !isRecord(value) || value.type !== 'data-annotation') return false;
  return legacyAnnotationSchema.safeParse(value.data).success;
}

/** Returns a validated copy of an annotation's data, in its own format. Throws `AnnotationInputError`. */
export function validateAnnotationRecord(
  data: unknown,
  path: string,
  partIndex?: number,
  budget = createJsonBudget(MAX_ANNOTATION_BYTES),
): AnnotationPart['data'] {
  walkAnnotationJsonBudget(data, path, partIndex, budget);
  const legacy = legacyAnnotationSchema.safeParse(data).data;
  return legacy ?? parseRecord(annotationSchema, data, path, partIndex);
}

/** Returns a validated copy of a resource's data. Throws `AnnotationInputError`. */
export function validateAnnotationResource(
  data: unknown,
  path: string,
  partIndex?: number,
  budget = createJsonBudget(MAX_ANNOTATION_BYTES),
): AnnotationResource {
  const isPlain = isRecord(data) && hasOnlyDataMembers(data);
  // Image data has its own size limit.
  const counted = isPlain ? { ...data, base64Data: undefined } : data;
  walkAnnotationJsonBudget(counted, path, partIndex, budget);
  return parseRecord(annotationResourceSchema, data, path, partIndex);
}

/** Charges a value to a budget, which all annotations of a message share. */
export function walkAnnotationJsonBudget(
  data: unknown,
  path: string,
  partIndex: number | undefined,
  budget: JsonBudget,
): void {
  const fault = findJsonFault(data, budget);
  if (!fault) return;
  const code =
    fault.kind === 'foreign' ? 'invalid_annotation_json' : 'annotation_json_budget_exceeded';
  throw new AnnotationInputError(code, path + fault.path, partIndex);
}

/** Returns the schema of one annotation or resource part. An issue carries its error as `annotationInputError`. */
export function partSchema<Type extends Part['type']>(type: Type) {
  const validate =
    type === 'data-annotation' ? validateAnnotationRecord : validateAnnotationResource;
  return z.custom<Extract<Part, { type: Type }>>().superRefine((value: unknown, context) => {
    if (!isRecord(value) || value.type !== type) {
      const { message } = new AnnotationInputError('invalid_annotation', 'part');
      context.addIssue({ code: 'custom', message, continue: false });
      return;
    }
    reportAsIssue(context, () => validate(value.data, 'part.data'));
  });
}

/** Runs a check inside a schema, and turns its failure into an issue. */
export function reportAsIssue(context: Pick<z.RefinementCtx, 'addIssue'>, check: () => void): void {
  try {
    check();
  } catch (error) {
    const annotationInputError =
      error instanceof AnnotationInputError
        ? error
        : new AnnotationInputError('invalid_annotation', 'part');
    const { message } = annotationInputError;
    context.addIssue({ code: 'custom', message, params: { annotationInputError } });
  }
}

function parseRecord<Schema extends z.core.$ZodType>(
  schema: Schema,
  data: unknown,
  path: string,
  partIndex: number | undefined,
): z.infer<Schema> {
  const parsed = z.safeParse(schema, data);
  if (parsed.success) return parsed.data;
  const { message, path: keys } = parsed.error.issues[0]!;
  const place = keys.map((key) => (typeof key === 'number' ? `[${key}]` : `.${String(key)}`));
  throw new AnnotationInputError(
    message as AnnotationInputErrorCode,
    path + place.join(''),
    partIndex,
  );
}
