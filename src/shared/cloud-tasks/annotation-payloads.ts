import { isRecord } from '#shared/json.ts';
import {
  type Annotation,
  annotationResourceId,
  type AnnotationResource,
} from '#shared/messages/annotations/records.ts';
import { isEvidenceMapping } from '#shared/messages/annotations/evidence-mapping.ts';
import { createJsonBudget, findJsonFault, utf8Length } from '#shared/messages/json-limits.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import { refuseCloudMessage } from './cloud-records.ts';

const maxPayloadBytes = 100_000;
const evidenceRoles = ['source', 'region', 'reference-image', 'reference-file'];

type Evidence = NonNullable<Annotation['evidenceRefs']>[number];

export interface AnnotationPayload {
  type: 'annotation';
  payload: Omit<Annotation, 'capture'>;
}

/** Converts annotations to the cloud's format, replacing resource ids with their cloud names. */
export function rewriteAnnotationReferences(
  annotations: readonly Annotation[],
  resources: readonly AnnotationResource[],
  preparedReferences: ReadonlyMap<string, string>,
): AnnotationPayload[] {
  const rewrite = <Item extends { ref?: string }>(item: Item): Item => {
    const id = annotationResourceId(item.ref);
    if (id === undefined) return item;
    const ref = preparedReferences.get(id)?.trim() || refuseCloudMessage('UNPREPARED_RESOURCE');
    return { ...item, ref };
  };
  const payloads = annotations.map((annotation): AnnotationPayload => {
    const { capture, source, target, evidenceRefs, uiAnchor, ...rest } = annotation;
    const isChanged = source.type === undefined || annotationResourceId(source.ref) !== undefined;
    const origin = {
      ...(capture && { desktopCapture: capture }),
      ...(isChanged && { desktopSource: source }),
    };
    const payload = {
      ...rest,
      source: { ...rewrite(source), type: source.type ?? sourceType(source.ref, resources) },
      ...(target && { target: foldTarget(target) }),
      ...(evidenceRefs && { evidenceRefs: evidenceRefs.map(checkEvidence).map(rewrite) }),
      ...((uiAnchor || Object.keys(origin).length > 0) && {
        uiAnchor: withNewMembers(uiAnchor ?? {}, origin),
      }),
    };
    return { type: 'annotation', payload: structuredClone(payload) };
  });
  validateCloudAnnotationSentAttachments(payloads);
  return payloads;
}

function checkEvidence(evidence: Evidence): Evidence {
  const { role = '', value } = evidence;
  const isKnown = evidenceRoles.includes(role) && (value === undefined || isEvidenceMapping(value));
  return isKnown ? evidence : refuseCloudMessage('INVALID_PARTS');
}

/** Throws when a message's annotations exceed the cloud's limits. */
export function validateCloudAnnotationSentAttachments(
  attachments: readonly AnnotationPayload[],
): void {
  const budget = createJsonBudget();
  const isPlain = attachments.every(({ payload }) => !findJsonFault(payload, budget));
  const bytes = isPlain
    ? attachments.reduce((sum, { payload }) => sum + utf8Length(JSON.stringify(payload)), 0)
    : Infinity;
  if (bytes > maxPayloadBytes) refuseCloudMessage('ANNOTATION_BUDGET_EXCEEDED');
}

function sourceType(
  ref: string | undefined,
  resources: readonly AnnotationResource[],
): NonNullable<Annotation['source']['type']> {
  const id = annotationResourceId(ref);
  const resource = resources.find((candidate) => candidate.id === id);
  if (resource) return resource.type;
  return isSafeArtifactLinkUrl(ref) ? 'url' : refuseCloudMessage('UNSUPPORTED_SOURCE');
}

/** Moves a target's extra fields into its `value`, because the cloud accepts only three fields. */
function foldTarget(target: NonNullable<Annotation['target']>): NonNullable<Annotation['target']> {
  const { type, description, value, ...others } = target;
  if (Object.keys(others).length === 0) return target;
  const known = isRecord(value) ? value : {};
  return { type, description, value: withNewMembers(known, { desktopTarget: target }) };
}

function withNewMembers<Value>(
  record: Record<string, Value>,
  members: Record<string, unknown>,
): Record<string, Value> {
  if (Object.keys(members).some((key) => key in record)) refuseCloudMessage('METADATA_CONFLICT');
  return { ...record, ...(members as Record<string, Value>) };
}
