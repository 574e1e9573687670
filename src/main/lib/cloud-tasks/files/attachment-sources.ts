import { type BigIntStats, constants } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import path from 'node:path';
import { ArtifactApiError } from '#main/lib/artifact-space/artifact-api-error.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { duxoFilePathSchema } from '#shared/artifact-space/records.ts';
import {
  CLOUD_ATTACHMENT_SIZE_LIMIT,
  type CloudAttachmentSelectionReason,
} from '#shared/cloud-tasks/attachments.ts';
import { errorCode } from '#shared/errors.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { inspectCloudAnnotationImage } from './annotation-images.ts';

const log = createCategoryLogger('CloudTaskFiles');
const maxNameLength = 255;

/** Holds what the user has selected, until it is uploaded. */
export interface AttachmentSource {
  name: string;
  size: number;
  mimeType: string;
  /** Throws unless the content is still the selected one. */
  check(stage: string): Promise<void>;
  read(position: number, length: number): Promise<Uint8Array<ArrayBuffer>>;
  close(): Promise<void>;
}

const pinnedFields = ['dev', 'ino', 'ctimeNs', 'mtimeNs', 'size'] as const;

/** Opens a file and remembers its identity. The open handle keeps naming this file if another takes its path. */
export async function openAttachmentFile(file: string): Promise<AttachmentSource> {
  const name = path.basename(file);
  assertName(name);
  // Checked before opening, because opening a named pipe would wait for its writer.
  const found = await lstat(file, { bigint: true });
  if (found.isSymbolicLink()) throw invalidAttachment('symlink');
  assertContent(found.isFile(), Number(found.size));
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  const identity = await handle.stat({ bigint: true });
  const changedSince = (now: BigIntStats): string[] =>
    pinnedFields.filter((field) => now[field] !== identity[field]);
  if (changedSince(found).length > 0) {
    await handle.close();
    throw invalidAttachment('file-changed');
  }
  const check = async (stage: string): Promise<void> => {
    const now = await handle.stat({ bigint: true });
    const changed = changedSince(now);
    if (changed.length === 0) return;
    log.warn('Cloud attachment local file identity changed', {
      stage,
      reason: 'file_identity_changed',
      changed,
      expectedIsFile: identity.isFile(),
      actualIsFile: now.isFile(),
      expectedSize: Number(identity.size),
      actualSize: Number(now.size),
      ctimeDeltaMs: Number(now.ctimeMs - identity.ctimeMs),
      mtimeDeltaMs: Number(now.mtimeMs - identity.mtimeMs),
    });
    throw invalidAttachment('file-changed');
  };
  return {
    name,
    size: Number(identity.size),
    mimeType: lookupMimeType(name) ?? 'application/octet-stream',
    check,
    async read(position, length) {
      const { buffer, bytesRead } = await handle.read(new Uint8Array(length), 0, length, position);
      // Compared after reading, so that bytes which were written meanwhile are never sent.
      await check('read');
      if (bytesRead !== length) throw invalidAttachment('file-changed');
      return buffer;
    },
    close: () => handle.close(),
  };
}

/** Holds a pasted or annotated image in memory. Throws `INVALID_ATTACHMENT` if it cannot be shown. */
export async function createImageSource(
  name: string,
  bytes: Uint8Array,
): Promise<AttachmentSource> {
  const { mediaType } = await inspectCloudAnnotationImage(bytes);
  assertName(name);
  assertContent(true, bytes.length);
  const content = Uint8Array.from(bytes);
  return {
    name,
    size: content.length,
    mimeType: mediaType,
    check: async () => {},
    read: async (position, length) => content.slice(position, position + length),
    close: async () => {},
  };
}

function assertName(name: string): void {
  if (name.length > maxNameLength || !duxoFilePathSchema.safeParse(`/${name}`).success)
    throw invalidAttachment('invalid-name');
}

function assertContent(isFile: boolean, size: number): void {
  if (!isFile) throw invalidAttachment('not-regular-file');
  if (size === 0) throw invalidAttachment('empty-file');
  if (size > CLOUD_ATTACHMENT_SIZE_LIMIT) throw invalidAttachment('size-limit');
}

export function invalidAttachment(reason: CloudAttachmentSelectionReason): CloudTaskError {
  return new CloudTaskError('INVALID_ATTACHMENT', { cloudAttachmentSelectionReason: reason });
}

const reasonsByCode: Partial<Record<string, CloudAttachmentSelectionReason>> = {
  LOCAL_ARTIFACT_UNAVAILABLE: 'file-unavailable',
  ENOENT: 'file-unavailable',
  ENOTDIR: 'file-unavailable',
  EACCES: 'access-denied',
  EPERM: 'access-denied',
  FILE_ACCESS_DENIED: 'access-denied',
  IDENTITY_OWNER_MISMATCH: 'access-denied',
  ELOOP: 'symlink',
};

const reasonsByStatus: Partial<Record<number, CloudAttachmentSelectionReason>> = {
  401: 'auth-required',
  403: 'access-denied',
  404: 'file-unavailable',
  409: 'file-changed',
  413: 'size-limit',
};

/** Returns the error that tells the page why nothing was selected. */
export function cloudAttachmentSelectionError(error: unknown): CloudTaskError {
  if (error instanceof CloudTaskError) return error;
  const code = errorCode(error) ?? '';
  if (code === 'IDENTITY_CHANGED') return new CloudTaskError('STALE_CONTEXT');
  const status = error instanceof ArtifactApiError ? error.status : 0;
  const reason = reasonsByCode[code] ?? reasonsByStatus[status];
  return reason ? invalidAttachment(reason) : new CloudTaskError('PROTOCOL_UNSUPPORTED');
}
