import { extensionOf } from '#shared/artifact-space/categories.ts';
import {
  resolveArtifactUploadErrorReason,
  type UploadErrorReason,
  type UploadJob,
} from '#shared/artifact-space/uploads.ts';
import type { ArtifactSpaceEventFields } from '#shared/tracking-events/artifact-space.ts';
import type { Track } from '../page/space-api.ts';

type Upload = Pick<UploadJob, 'id' | 'status' | 'errorCode' | 'errorReason' | 'artifact'>;

// Both outlive the page, because uploads go on while it is closed.
const announcedByScope = new Map<string, Map<string, Upload['status']>>();
const registrations = new Map<
  string,
  { fields: ArtifactSpaceEventFields; isListed: boolean; isReported: boolean }
>();

const analyticsReasons: Partial<Record<UploadErrorReason, string>> = {
  changed: 'conflict',
  tooLarge: 'too_large',
  storageFull: 'rejected',
  unavailable: 'not_found',
  forbidden: 'forbidden',
  network: 'network',
};

/** Counts the outcomes that have not been announced yet, once nothing is uploading any more. */
export function countSettledUploads(scopeKey: string, uploads: readonly Upload[]) {
  const previous = announcedByScope.get(scopeKey) ?? [];
  const announced = new Map(
    [...previous].filter(([id]) =>
      uploads.some((upload) => upload.id === id && upload.status !== 'uploading'),
    ),
  );
  announcedByScope.set(scopeKey, announced);
  const counts = { completed: 0, failed: 0 };
  if (uploads.some(({ status }) => status === 'uploading')) return counts;
  for (const { id, status } of uploads) {
    if ((status !== 'completed' && status !== 'failed') || announced.get(id) === status) continue;
    announced.set(id, status);
    counts[status] += 1;
  }
  return counts;
}

export function rememberUploadStart(id: string, fields: ArtifactSpaceEventFields): void {
  registrations.set(id, { fields, isListed: false, isReported: false });
}

/** Sends one event for each registered upload that has completed or failed. */
export function reportUploadResults(uploads: readonly Upload[], track: Track): void {
  for (const [id, registration] of registrations) {
    const upload = uploads.find((candidate) => candidate.id === id);
    // A list that was read before the upload started does not have it yet.
    if (upload ? upload.status === 'cancelled' : registration.isListed) registrations.delete(id);
    if (!upload) continue;
    registration.isListed = true;
    if (registration.isReported || upload.status === 'uploading' || upload.status === 'cancelled')
      continue;
    registration.isReported = true;
    track('ARTIFACT_SPACE_UPLOAD_RESULT', { ...registration.fields, ...describeOutcome(upload) });
  }
}

function describeOutcome({
  status,
  artifact,
  errorCode,
  errorReason,
}: Upload): ArtifactSpaceEventFields {
  if (status === 'failed') {
    return {
      result: 'failed',
      failure_reason:
        analyticsReasons[errorReason ?? resolveArtifactUploadErrorReason(errorCode)] ?? 'unknown',
    };
  }
  return {
    result: 'success',
    artifact_id: artifact?.id,
    artifact_type: artifact?.category,
    file_ext: extensionOf(artifact?.name ?? ''),
  };
}
