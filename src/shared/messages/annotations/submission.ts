import { createJsonBudget } from '#shared/messages/json-limits.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { compileLegacyAnnotation } from './compile.ts';
import { AnnotationInputError, UserMessageAnnotationError } from './error.ts';
import { assertAnnotationPartIdentities } from './legacy-references.ts';
import {
  type Annotation,
  type AnnotationInputErrorCode,
  type AnnotationResource,
  annotationResourceId,
  isCurrentAnnotation,
  type LegacyAnnotation,
  MAX_ANNOTATION_BYTES,
} from './records.ts';
import {
  validateAnnotationRecord,
  validateAnnotationResource,
  walkAnnotationJsonBudget,
} from './validate-part.ts';

const legacyNotice =
  '旧版批注的发送时捕获信息；附件身份及图片序号关联本轮普通附件。捕获路径不作为稳定执行定位，实际可读路径以本轮附件说明为准。';

interface AnnotationSubmission {
  annotations: Annotation[];
  resources: AnnotationResource[];
  /** The ids of all resources, since each must be referenced by an annotation. */
  referencedResourceIds: string[];
}

type Places = ReadonlyMap<Annotation | AnnotationResource, number>;

/** Returns whether a message has parts that only the checked submission workflow may pass on. */
export function containsCheckedAnnotationParts(parts: readonly MessagePart[]): boolean {
  return parts.some(
    ({ type }) => type === 'data-annotation' || type === 'data-annotation-resource',
  );
}

/** Validates a message's annotations and their references, and returns them in the current format. */
export function extractAnnotationSubmission(parts: readonly MessagePart[]): AnnotationSubmission {
  const annotations: Annotation[] = [];
  const resources: AnnotationResource[] = [];
  const places = new Map<Annotation | AnnotationResource, number>();
  const budget = createJsonBudget(MAX_ANNOTATION_BYTES);
  parts.forEach((part, index) => {
    if (part.type !== 'data-annotation' && part.type !== 'data-annotation-resource') return;
    const path = `parts[${index}].data`;
    if (part.type === 'data-annotation-resource') {
      const resource = validateAnnotationResource(part.data, path, index, budget);
      resources.push(resource);
      places.set(resource, index);
    } else {
      const data = validateAnnotationRecord(part.data, path, index, budget);
      const annotation = isCurrentAnnotation(data) ? data : modernise(data, parts);
      annotations.push(annotation);
      places.set(annotation, index);
    }
  });
  const referencedResourceIds = assertReferences(annotations, resources, places);
  // A legacy annotation grows when it is converted.
  walkAnnotationJsonBudget(annotations, 'parts', undefined, createJsonBudget(MAX_ANNOTATION_BYTES));
  return structuredClone({ annotations, resources, referencedResourceIds });
}

/** Converts a legacy annotation to one with a description source. */
function modernise(legacy: LegacyAnnotation, parts: readonly MessagePart[]): Annotation {
  const description = `${legacyNotice}\n${describeLegacy(legacy, parts)}`;
  return {
    schemaVersion: 1,
    annotationId: legacy.annotationId,
    source: { type: 'description', description },
  };
}

function describeLegacy(legacy: LegacyAnnotation, parts: readonly MessagePart[]): string {
  try {
    assertAnnotationPartIdentities(parts);
    return compileLegacyAnnotation(legacy, parts);
  } catch (error) {
    if (!(error instanceof UserMessageAnnotationError)) throw error;
    throw new AnnotationInputError('invalid_annotation_reference', 'parts');
  }
}

/** Checks ids and references, and returns the ids of the resources. */
function assertReferences(
  annotations: readonly Annotation[],
  resources: readonly AnnotationResource[],
  places: Places,
): string[] {
  const fail = (
    code: AnnotationInputErrorCode,
    item: Annotation | AnnotationResource,
    field: string,
  ): never => {
    const index = places.get(item);
    throw new AnnotationInputError(code, `parts[${index}].data.${field}`, index);
  };
  annotations.forEach((annotation, position) => {
    const id = annotation.annotationId;
    if (annotations.findIndex((other) => other.annotationId === id) < position) {
      fail('duplicate_annotation_id', annotation, 'annotationId');
    }
  });
  const byId = new Map<string, AnnotationResource>();
  for (const resource of resources) {
    if (byId.has(resource.id)) fail('duplicate_resource_id', resource, 'id');
    byId.set(resource.id, resource);
  }

  const used = new Set<string>();
  for (const annotation of annotations) {
    const { source, evidenceRefs = [] } = annotation;
    const references = [
      { ref: source.ref, type: source.type, field: 'source.ref' },
      ...evidenceRefs.map(({ ref }, index) => ({
        ref,
        type: undefined,
        field: `evidenceRefs[${index}].ref`,
      })),
    ];
    for (const { ref, type, field } of references) {
      const id = annotationResourceId(ref);
      if (id === undefined) continue;
      const resource = byId.get(id);
      if (!resource || (type !== undefined && type !== resource.type)) {
        fail('invalid_annotation_reference', annotation, field);
      }
      used.add(id);
    }
  }
  if (resources.some((resource) => !used.has(resource.id))) {
    throw new AnnotationInputError('unreferenced_annotation_resource', 'resources');
  }
  return [...used];
}
