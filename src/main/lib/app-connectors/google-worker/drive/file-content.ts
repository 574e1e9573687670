import type { drive_v3 as Drive } from '@googleapis/drive';
import { extension } from 'mime-types';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { decodeText } from '#shared/decode-text.ts';
import { assertSuccess } from '../error-text.ts';
import { cutText, type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { parseDriveFileId } from './drive-id.ts';
import { failureOf, findNativeKind, officeTypes } from './file-types.ts';
import { fetchFile, fileUrl } from './read-files.ts';

const exportFormats: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  txt: 'text/plain',
  csv: 'text/csv',
  html: 'text/html',
};

const maxTextBytes = 20_000_000;
const progressStepBytes = 1_000_000;

/** Saves a file among the user's downloads. Google's own documents are converted. */
export async function downloadDriveFile(
  google: GoogleApi,
  { file, format }: { file: string; format?: string },
): Promise<string> {
  const label = 'drive.download_file';
  const found = await fetchFile(google, parseDriveFileId(file), label);
  const kind = findNativeKind(found.mimeType);
  const target = (format && exportFormats[format]) ?? (kind && officeTypes[kind]);
  const response = await fetchContent(google, found, kind && target, label);
  const ending = kind && target ? `.${extension(target) || 'bin'}` : '';
  const saved = await google.downloads.saveGoogleDownload({
    prefix: 'google-drive',
    filename: (found.name ?? 'file') + ending,
    content: reportingProgress(google, response),
  });
  return toReply({
    title: found.name,
    mime_type: kind ? target : found.mimeType,
    file_path: saved.filePath,
    temp_file_path: saved.tempFilePath,
    copied_to_downloads: saved.copiedToDownloads,
  });
}

/** Returns the text of a document or of a text file, page by page. */
export async function readDriveFile(
  google: GoogleApi,
  { file, offset = 0 }: { file: string; offset?: number },
): Promise<string> {
  const label = 'drive.read_file';
  const found = await fetchFile(google, parseDriveFileId(file), label);
  const kind = findNativeKind(found.mimeType);
  if (!kind && !isText(found.mimeType)) {
    throw new Error(
      `"${found.name}" is not a text file (${found.mimeType}). Download it and read the local copy.`,
    );
  }
  const target = kind && (kind === 'spreadsheet' ? 'text/csv' : 'text/plain');
  const response = await fetchContent(google, found, target, label);
  const bytes = await readBoundedBody(response, maxTextBytes);
  return toReply({ title: found.name, ...cutText(await decodeText(bytes), offset) });
}

async function fetchContent(
  google: GoogleApi,
  { id }: Drive.Schema$File,
  exportType: string | undefined,
  label: string,
): Promise<Response> {
  const url = fileUrl(google, id ?? '');
  const address = exportType
    ? withQuery(`${url}/export`, { mimeType: exportType })
    : withQuery(url, { alt: 'media', supportsAllDrives: true });
  const response = await google.send(address, { isTransfer: true });
  await assertSuccess(response, failureOf(label));
  return response;
}

async function* reportingProgress(
  google: GoogleApi,
  { body }: Response,
): AsyncGenerator<Uint8Array> {
  let received = 0;
  let reported = 0;
  for await (const chunk of body ?? []) {
    yield chunk;
    received += chunk.length;
    if (received - reported < progressStepBytes) continue;
    reported = received;
    google.reportProgress(received);
  }
}

function isText(mimeType: string | null | undefined): boolean {
  return /^text\/|[/+](?:json|xml|yaml|javascript|csv|markdown)$/.test(mimeType ?? '');
}
