import { open, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { ArtifactApiError, versionConflict } from '../artifact-api-error.ts';
import { fileRevision, guessMimeType } from '../local/inspect-file.ts';
import type { DiscoveredArtifact } from '../local/local-records.ts';

const DUXO_UPLOAD_MAX_CHUNK_SIZE_BYTES = 8 * 1024 * 1024;

type Check = () => void;
export type ShareMode = 'session-share';
export type ResolveArtifact = () => Promise<DiscoveredArtifact>;
export type OpenSource = typeof openArtifactUploadSource;

export interface PreparedUpload {
  source: Awaited<ReturnType<OpenSource>>;
  mimeType: string;
  maxChunkSize: number;
  maxChunks: number;
  /** Throws if the content has changed since it was opened. */
  validate: () => Promise<void>;
}

export interface UploadSource {
  /** Sources with the same key and revision are the same upload. */
  key: string;
  name: string;
  size: number;
  revision: string;
  destination: (uploadId: string) => { path: string; metadata: Record<string, string> };
  prepare: (check: Check) => Promise<PreparedUpload>;
}

/** Opens a file for reading in chunks. Throws 409 `VERSION_CONFLICT` unless it is at `expectedRevision`. */
export async function openArtifactUploadSource(
  file: string,
  check: Check,
  expectedRevision?: string,
) {
  check();
  // Checked before opening, because opening a named pipe would never return.
  const stats = await stat(file);
  if (!stats.isFile()) throw new ArtifactApiError(404, 'LOCAL_ARTIFACT_UNAVAILABLE');
  const revision = fileRevision(stats);
  if (revision !== (expectedRevision ?? revision)) throw versionConflict();
  const mimeType = await guessMimeType(file);
  const handle = await open(file, 'r');
  return {
    size: stats.size,
    revision,
    mimeType,
    async read(position: number, length: number): Promise<Uint8Array<ArrayBuffer>> {
      check();
      const { buffer, bytesRead } = await handle.read(new Uint8Array(length), 0, length, position);
      if (bytesRead !== length) throw versionConflict();
      return buffer;
    },
    /** Throws if the opened content was written to. */
    async assertUnchanged(): Promise<void> {
      if (fileRevision(await handle.stat()) !== revision) throw versionConflict();
    },
    /** Throws if the path names another file by now. */
    async validateUploaded(): Promise<void> {
      if (fileRevision(await stat(file)) !== revision) throw versionConflict();
    },
    close: () => handle.close(),
  };
}

export async function fileUploadSource(
  file: string,
  context: { assertCurrent: Check },
  assertAccess: (file: string) => void,
  shareMode?: ShareMode,
): Promise<UploadSource> {
  const target = await realpath(file);
  const checkAccess = (): void => {
    context.assertCurrent();
    assertAccess(target);
  };
  const baseline = await openArtifactUploadSource(target, checkAccess);
  await baseline.close();
  const name = toStoreName(path.basename(file));
  return {
    key: shareMode ? `file:${shareMode}:${file}` : `file:${file}`,
    name,
    size: baseline.size,
    revision: baseline.revision,
    destination: (uploadId) => ({
      path: shareMode ? `/Uploads/Desktop Session Files/${uploadId}/${name}` : `/Uploads/${name}`,
      metadata: { nuvikwork_desktop_upload_id: uploadId },
    }),
    async prepare(check) {
      const checkAll = (): void => {
        check();
        checkAccess();
      };
      const source = await openArtifactUploadSource(target, checkAll, baseline.revision);
      return {
        source,
        mimeType: source.mimeType,
        maxChunkSize: DUXO_UPLOAD_MAX_CHUNK_SIZE_BYTES,
        maxChunks: Infinity,
        async validate() {
          await source.assertUnchanged();
          await source.validateUploaded();
        },
      };
    },
  };
}

export async function localArtifactUploadSource(
  resourceId: string,
  resolve: ResolveArtifact,
): Promise<UploadSource> {
  const { artifact, canonicalPath } = await resolve();
  if (artifact.resource_type !== 'local_file' || artifact.resource_id !== resourceId)
    throw new ArtifactApiError(409, 'RESOURCE_IDENTITY_MISMATCH');
  const name = toStoreName(path.basename(artifact.name));
  return {
    key: `artifact:${resourceId}`,
    name,
    size: artifact.size,
    revision: artifact.content_revision,
    destination: (uploadFolder) => ({
      path: `/Uploads/Desktop Artifacts/${resourceId}/${uploadFolder}/${name}`,
      metadata: { nuvikwork_desktop_local_resource: resourceId },
    }),
    async prepare(check) {
      if ((await resolve()).canonicalPath !== canonicalPath) throw versionConflict();
      return prepareLocalArtifactUpload(resolve, artifact.content_revision, check);
    },
  };
}

export async function prepareLocalArtifactUpload(
  resolve: ResolveArtifact,
  expectedRevision: string,
  check: Check,
  openSource: OpenSource = openArtifactUploadSource,
): Promise<PreparedUpload> {
  const { artifact, canonicalPath } = await resolve();
  check();
  if (artifact.content_revision !== expectedRevision) throw versionConflict();
  return {
    source: await openSource(canonicalPath, check, expectedRevision),
    mimeType: artifact.mime_type,
    maxChunkSize: DUXO_UPLOAD_MAX_CHUNK_SIZE_BYTES,
    maxChunks: 100,
    async validate() {
      const now = await resolve();
      if (now.canonicalPath !== canonicalPath || now.artifact.content_revision !== expectedRevision)
        throw versionConflict();
    },
  };
}

function toStoreName(name: string): string {
  return name.replaceAll(/[\p{Cc}/\\]/gu, '_');
}
