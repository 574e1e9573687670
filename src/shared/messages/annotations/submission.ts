import type { z } from 'zod';
import { judgeJson, utf8Length } from '#shared/messages/json-limits.ts';
import { hasCarrier, indexMessageMedia } from '#shared/messages/message-media.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { compileLegacyAnnotation } from './compile.ts';
import { AnnotationInputError } from './error.ts';
import {
  annotationResourceId,
  annotationResourceSchema,
  annotationSchema,
  legacyAnnotationSchema,
  type Annotation,
  type AnnotationInputErrorCode,
  type AnnotationResource,
  type LegacyAnnotation,
} from './records.ts';

/** The data of pictures, which has limits of its own, is not counted. */
const maxAnnotationBytes = 7 * 1024 * 1024;

const legacyNotice =
  '旧版批注的发送时捕获信息；附件身份及图片序号关联本轮普通附件。捕获路径不作为稳定执行定位，实际可读路径以本轮附件说明为准。';

interface AnnotationSubmission {
  annotations: Annotation[];
  resources: AnnotationResource[];
}

/** The annotations of a message, all in today's form, once they and all that they point to are sound. */
export function extractAnnotationSubmission(parts: readonly MessagePart[]): AnnotationSubmission {
  const submission: AnnotationSubmission = { annotations: [], resources: [] };
  const places = new Map<Annotation | AnnotationResource, number>();
  let bytes = 0;
  parts.forEach((part, index) => {
    if (part.type !== 'data-annotation' && part.type !== 'data-annotation-resource') return;
    const path = `parts[${index}].data`;
    assertPlainJson(part.data, path, index);
    if (part.type === 'data-annotation-resource') {
      const resource = validate(annotationResourceSchema, part.data, path, index);
      bytes += utf8Length(JSON.stringify({ ...resource, base64Data: undefined }));
      submission.resources.push(resource);
      places.set(resource, index);
    } else {
      const annotation = part.data.source
        ? validate(annotationSchema, part.data, path, index)
        : modernise(part.data, parts, path, index);
      bytes += utf8Length(JSON.stringify(annotation));
      submission.annotations.push(annotation);
      places.set(annotation, index);
    }
    if (bytes > maxAnnotationBytes) {
      throw new AnnotationInputError('annotation_json_budget_exceeded', path, index);
    }
  });
  assertReferences(submission, places);
  return submission;
}

function validate<Schema extends z.ZodType>(
  schema: Schema,
  data: unknown,
  path: string,
  index: number,
): z.infer<Schema> {
  const parsed = schema.safeParse(data);
  if (parsed.success) return parsed.data;
  const [issue] = parsed.error.issues;
  const place = issue?.path.map((key) =>
    typeof key === 'number' ? `[${key}]` : `.${String(key)}`,
  );
  throw new AnnotationInputError(
    issue?.message as AnnotationInputErrorCode,
    path + (place ?? []).join(''),
    index,
  );
}

function assertPlainJson(data: unknown, path: string, index: number): void {
  const verdict = judgeJson(data);
  if (verdict === 'plain') return;
  const code =
    verdict === 'foreign' ? 'invalid_annotation_json' : 'annotation_json_budget_exceeded';
  throw new AnnotationInputError(code, path, index);
}

/** Earlier versions described the place in their own way; today it travels as a description. */
function modernise(
  data: unknown,
  parts: readonly MessagePart[],
  path: string,
  index: number,
): Annotation {
  const legacy = legacyAnnotationSchema.safeParse(data);
  if (!legacy.success) throw new AnnotationInputError('invalid_annotation', path, index);
  assertLegacyReferences(legacy.data, parts);
  const description = `${legacyNotice}\n${compileLegacyAnnotation(legacy.data, parts)}`;
  return {
    schemaVersion: 1,
    annotationId: legacy.data.annotationId,
    source: { type: 'description', description },
  };
}

function assertLegacyReferences(legacy: LegacyAnnotation, parts: readonly MessagePart[]): void {
  const { attachments } = indexMessageMedia(parts);
  const evidence = legacy.evidenceRefs ?? [];
  const mappings = legacy.target?.value?.imageMappings ?? [];
  const isSound =
    evidence.every(({ attachmentId, role }) => {
      const attachment = attachments.get(attachmentId);
      if (!attachment || !hasCarrier(attachment.data)) return false;
      return role === 'reference-file' || attachment.type === 'data-image';
    }) &&
    new Set(mappings.map((mapping) => mapping.imageId)).size === mappings.length &&
    mappings.every((mapping) =>
      evidence.some(
        ({ attachmentId, role }) => attachmentId === mapping.attachmentId && role === mapping.role,
      ),
    );
  if (!isSound) throw new AnnotationInputError('invalid_annotation_reference', 'parts');
}

function assertReferences(
  { annotations, resources }: AnnotationSubmission,
  places: ReadonlyMap<Annotation | AnnotationResource, number>,
): void {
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
}
