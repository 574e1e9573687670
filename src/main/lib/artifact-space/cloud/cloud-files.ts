import path from 'node:path';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { ArtifactApiError, notAllowed, versionConflict } from '../artifact-api-error.ts';
import type { CloudAccess } from './artifact-client.ts';

export const ARTIFACT_PREVIEW_MAX_SIZE_BYTES = 100 * 1024 * 1024;

export interface CloudFileDeps extends CloudAccess {
  cacheRemoteFile: (request: {
    url: string;
    fileName: string;
    cacheKey?: string | undefined;
  }) => Promise<{ filePath: string; fileName: string }>;
}

/** Returns a presigned URL if it is safe to fetch. Throws 502 `INVALID_RESPONSE` otherwise. */
export function artifactDownloadUrl(url: string, baseUrl: string): string {
  const parsed = URL.canParse(url) ? new URL(url) : undefined;
  const isPlainLoopback = ({ protocol, hostname }: URL) =>
    protocol === 'http:' && isLoopbackHost(hostname);
  if (
    !parsed ||
    parsed.username ||
    parsed.password ||
    parsed.hash ||
    !(parsed.protocol === 'https:' || [parsed, new URL(baseUrl)].every(isPlainLoopback))
  ) {
    throw new ArtifactApiError(502, 'INVALID_RESPONSE');
  }
  return parsed.href;
}

/** Returns a local copy of a cloud file, at the revision whose capabilities were checked. */
export async function cacheArtifactFile(
  deps: CloudFileDeps,
  resourceId: string,
  purpose: 'preview' | 'attachment' = 'preview',
) {
  const scope = deps.capture();
  const client = deps.client(scope);
  const reference = { resourceType: 'duxo_file', resourceId } as const;
  const record = await client.detail(reference);
  const { can_preview, can_attach_to_chat, can_download } = record.capabilities;
  const isPreview = purpose === 'preview';
  if (isPreview ? !can_preview : !(can_attach_to_chat && can_download)) throw notAllowed();
  if (isPreview && record.size > ARTIFACT_PREVIEW_MAX_SIZE_BYTES)
    throw new ArtifactApiError(413, 'PREVIEW_TOO_LARGE');
  const { url } = await client.presign(record.path, isPreview ? 'preview' : 'download');
  const entry = await deps.cacheRemoteFile({
    url: artifactDownloadUrl(url, scope.baseUrl),
    fileName: path.win32.basename(record.name),
    // The agent may change an attachment, so each has a copy of its own.
    cacheKey: isPreview
      ? JSON.stringify([scope.key, resourceId, record.content_revision])
      : undefined,
  });
  scope.assertCurrent();
  if ((await client.detail(reference)).content_revision !== record.content_revision)
    throw versionConflict();
  return entry;
}
