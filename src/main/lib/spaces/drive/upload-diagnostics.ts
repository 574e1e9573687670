import { isRecord } from '#shared/json.ts';
import { spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import type { SpaceDriveContext, SpaceResponse } from '#shared/spaces/route-request.ts';
import { safeHttpRequestId } from '../api/http-failures.ts';

interface DriveUploadRecord {
  operation: 'create_session' | 'resume_session' | 'complete_upload' | 'cancel_upload';
  spaceId?: string;
  uploadId?: string;
  httpStatus: number;
  requestId?: string;
}

const uploadOperations = {
  GET: 'resume_session',
  POST: 'complete_upload',
  DELETE: 'cancel_upload',
} as const;

/** Returns what the logs say about a request of an upload. Returns undefined for any other request. */
export function driveUploadResponseFields(
  { spaceId, collection }: SpaceDriveContext,
  { method, path }: { method: string; path: string },
  { status, data, requestId }: SpaceResponse,
): DriveUploadRecord | undefined {
  const body = isRecord(data) ? data : {};
  const record = {
    spaceId: safeHttpRequestId(spaceId),
    httpStatus: status,
    requestId: safeHttpRequestId(requestId ?? body.request_id),
  };
  const base = spaceDrivePath(spaceId);
  if (method === 'POST' && path === `${base}/${collection}/uploads`) {
    const uploadId = safeHttpRequestId(body.upload_id);
    return { operation: 'create_session', ...record, uploadId };
  }
  const prefix = `${base}/uploads/`;
  const suffix = method === 'POST' ? '/complete' : '';
  const isKnown = method === 'GET' || method === 'POST' || method === 'DELETE';
  if (!isKnown || !path.startsWith(prefix) || !path.endsWith(suffix)) return undefined;
  const uploadId = safeHttpRequestId(path.slice(prefix.length, path.length - suffix.length));
  return uploadId ? { operation: uploadOperations[method], ...record, uploadId } : undefined;
}
