import {
  createDriveUploadSchema,
  type DriveCollection,
  type DriveUpload,
} from '#shared/spaces/drive.ts';
import { type DriveCall, requireBody } from './drive-calls.ts';
import { DriveRefusal } from './drive-refusal.ts';
import { partsOf, type StoredUpload } from './drive-uploads.ts';

export async function createUpload(
  request: DriveCall,
  collection: DriveCollection,
): Promise<DriveUpload> {
  const { uploads, call, identity, spaceId } = request;
  const body = requireBody(call, createDriveUploadSchema);
  const upload = await uploads.create({
    spaceId,
    collection,
    authorId: identity.id,
    path: body.path,
    size: body.size_bytes,
    expectedVersion: body.expected_version ?? null,
    sourceKey: null,
  });
  return describe(request, upload);
}

export function describeUpload(request: DriveCall): DriveUpload {
  return describe(request, requireOwnUpload(request));
}

export async function completeUpload(request: DriveCall): Promise<DriveUpload> {
  const { id } = requireOwnUpload(request);
  await request.uploads.complete(request.spaceId, id);
  return describeUpload(request);
}

/** Refuses an upload that has completed. Clients rely on that to settle one whose answer was lost. */
export async function cancelUpload(request: DriveCall): Promise<DriveUpload> {
  const { id } = requireOwnUpload(request);
  const isCancelled = await request.uploads.cancel(request.spaceId, id);
  if (!isCancelled) throw new DriveRefusal('upload_not_pending');
  return describeUpload(request);
}

function requireOwnUpload({ uploads, call, identity, spaceId }: DriveCall): StoredUpload {
  const upload = uploads.find(spaceId, call.params.id ?? '');
  if (upload?.authorId !== identity.id) throw new DriveRefusal('not_found');
  return upload;
}

function describe(request: DriveCall, upload: StoredUpload): DriveUpload {
  const { uploads, entries, links, call, identity, spaceId, requestId } = request;
  const { id, state, size, path } = upload;
  const parts = partsOf(upload);
  const mode = parts.length > 1 ? 'multipart' : 'single';
  const description = {
    upload_id: id,
    request_id: requestId,
    state,
    upload_mode: mode,
    size_bytes: size,
    path,
  } as const;
  if (state !== 'pending') {
    const entry = upload.entryId === null ? undefined : entries.find(spaceId, upload.entryId);
    return { ...description, entry: entry && request.describe(entry) };
  }
  const targetOf = (part: number) =>
    links.createUpload(call, { identity: identity.id, space: spaceId, upload: id, part });
  if (mode === 'single') return { ...description, upload: targetOf(1) };
  const received = uploads.listReceived(id);
  return {
    ...description,
    multipart: {
      parts: parts.map((part) => ({
        ...part,
        is_received: received.has(part.part_number),
        upload: targetOf(part.part_number),
      })),
    },
  };
}
