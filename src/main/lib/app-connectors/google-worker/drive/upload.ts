import path from 'node:path';
import type { drive_v3 as Drive } from '@googleapis/drive';
import { lookup } from 'mime-types';
import { assertUnmoved, openJudgedPath } from '#platform/system/judged-path.ts';
import { assertSuccess } from '../error-text.ts';
import { type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { toMultipartUpload } from '../multipart-upload.ts';
import { readLocalFile, statLocalFile } from '../local-file.ts';
import {
  buildFileUrl,
  failureOf,
  isNativeKind,
  type NativeKind,
  nativeTypes,
  officeTypes,
  requireText,
} from './file-types.ts';
import { parseDriveFileId } from './drive-id.ts';

export interface UploadOptions {
  file: string;
  title?: string;
  /** Overrides the type that the file's name suggests. */
  sourceType?: string;
  /** Google converts the file to this type. */
  targetType?: string;
  folder?: string;
  /** Large files are uploaded in pieces by default. */
  mode?: 'multipart' | 'resumable';
  /** Names the argument with the path, for error messages. */
  argument: string;
  label: string;
}

interface UploadResult {
  fileId: string;
  title: string;
  mime_type?: string | null;
  url?: string;
}

const maxMultipartBytes = 5_000_000;
/** Google requires a multiple of 256 kB. */
const pieceBytes = 64 * 256 * 1024;

export async function uploadDriveFile(
  google: GoogleApi,
  input: {
    file_path: string;
    title?: string;
    source_mime_type?: string;
    convert_to_native?: string;
    folder?: string;
  },
): Promise<string> {
  const { file_path: file, title, source_mime_type: sourceType, convert_to_native: kind } = input;
  const label = 'drive.upload_file';
  if (kind !== undefined && !isNativeKind(kind)) {
    throw new Error(
      `${label}: convert_to_native must be one of document, spreadsheet, presentation`,
    );
  }
  const targetType = kind && nativeTypes[kind];
  const argument = 'file_path';
  const { folder } = input;
  const options = { file, title, sourceType, targetType, folder, argument, label };
  return toReply(await upload(google, options));
}

/** Uploads a file of another office program as a document of Google's own type. */
export async function importDriveFile(
  google: GoogleApi,
  kind: NativeKind,
  input: { source_file: string; title?: string; upload_mode?: 'multipart' | 'resumable' },
): Promise<string> {
  const { source_file: file, title, upload_mode: mode } = input;
  const result = await upload(google, {
    file,
    title,
    mode,
    sourceType: (file && lookup(file)) || officeTypes[kind],
    targetType: nativeTypes[kind],
    argument: 'source_file',
    label: `drive.import_${kind}`,
  });
  return toReply({ ...result, [`${kind}Id`]: result.fileId });
}

async function upload(google: GoogleApi, options: UploadOptions): Promise<UploadResult> {
  const { file, title, targetType, folder, argument, label } = options;
  const { size } = await statLocalFile(requireText(file, argument, label), argument);
  // Google names converted files without the ending of the original.
  const name = title || (targetType ? path.parse(file).name : path.basename(file));
  const sourceType = options.sourceType ?? (lookup(file) || 'application/octet-stream');
  const metadata = {
    name,
    ...(targetType && { mimeType: targetType }),
    ...(folder && { parents: [folder === 'root' ? folder : parseDriveFileId(folder)] }),
  };
  const isSmall = options.mode ? options.mode === 'multipart' : size <= maxMultipartBytes;
  const send = isSmall ? uploadAtOnce : uploadInPieces;
  const created = await send(google, { ...options, sourceType }, metadata);
  return {
    fileId: created.id ?? '',
    title: created.name ?? name,
    mime_type: created.mimeType,
    url: buildFileUrl(created),
  };
}

function uploadUrl(google: GoogleApi, uploadType: string): string {
  return withQuery(`${google.endpoints.driveUpload}/files`, {
    uploadType,
    fields: 'id,name,mimeType,webViewLink',
    supportsAllDrives: true,
  });
}

async function uploadAtOnce(
  google: GoogleApi,
  { file, argument, label, sourceType: mimeType }: UploadOptions & { sourceType: string },
  metadata: object,
): Promise<Drive.Schema$File> {
  const { content } = await readLocalFile(file, { argument, maxBytes: Infinity });
  const request = toMultipartUpload({ metadata, mimeType, content });
  const url = uploadUrl(google, 'multipart');
  return google.json(url, failureOf(label), { ...request, method: 'POST', operation: label });
}

/** Holds only one piece of the file in memory. */
async function uploadInPieces(
  google: GoogleApi,
  { file, label, sourceType }: UploadOptions & { sourceType: string },
  metadata: object,
): Promise<Drive.Schema$File> {
  const handle = await openJudgedPath(await assertUnmoved(file));
  try {
    const { size } = await handle.stat();
    const session = await google.send(uploadUrl(google, 'resumable'), {
      method: 'POST',
      json: metadata,
      headers: { 'X-Upload-Content-Type': sourceType, 'X-Upload-Content-Length': String(size) },
      operation: label,
    });
    await assertSuccess(session, failureOf(label));
    await session.body?.cancel();
    const address = session.headers.get('location');
    if (!address) throw new Error(`${label}: Google named no address for the upload`);
    for (let start = 0; ;) {
      const buffer = Buffer.alloc(Math.min(pieceBytes, size - start));
      const { bytesRead } = await handle.read(buffer, 0, buffer.length, start);
      if (bytesRead < buffer.length) throw new Error(`${label}: the file changed: ${file}`);
      const end = start + bytesRead;
      const range = size === 0 ? 'bytes */0' : `bytes ${start}-${end - 1}/${size}`;
      const response = await google.send(address, {
        method: 'PUT',
        headers: { 'Content-Range': range },
        body: buffer,
        isTransfer: true,
        operation: label,
      });
      if (response.status !== 308) {
        await assertSuccess(response, failureOf(label));
        return (await response.json()) as Drive.Schema$File;
      }
      await response.body?.cancel();
      // Google may have stored less than it was sent.
      const [, last] = /-(\d+)$/.exec(response.headers.get('range') ?? '') ?? [];
      const next = last === undefined ? 0 : Number(last) + 1;
      if (next <= start) throw new Error(`${label}: Google stopped accepting the file`);
      start = next;
      google.reportProgress(start);
    }
  } finally {
    await handle.close();
  }
}
