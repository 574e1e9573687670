import type { drive_v3 as Drive } from '@googleapis/drive';
import { assertSuccess } from '../error-text.ts';
import { clamp, type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { parseDriveFileId } from './drive-id.ts';
import {
  buildFileUrl,
  failureOf,
  folderType,
  isNativeKind,
  nativeTypes,
  requireText,
} from './file-types.ts';

interface MetadataOptions {
  fileId?: string;
  fields?: string;
  supportsAllDrives?: boolean;
  supportsTeamDrives?: boolean;
  includePermissionsForView?: string;
  includeLabels?: string;
  acknowledgeAbuse?: boolean;
}

export interface DriveSearch {
  text?: string;
  /** "document", "spreadsheet", "presentation", "folder" or a MIME type. */
  type?: string;
  modified_after?: string;
  page_size?: number;
  page_token?: string;
}

interface UserInfo {
  sub?: string;
  name?: string;
  email?: string;
  picture?: string;
}

const includingSharedDrives = { supportsAllDrives: true, includeItemsFromAllDrives: true };

export async function listRecentDocuments(
  google: GoogleApi,
  { top_k = 10, require_viewed_by_user }: { top_k?: number; require_viewed_by_user?: boolean },
): Promise<string> {
  const types = Object.values(nativeTypes).map((type) => `mimeType='${type}'`);
  const viewed = require_viewed_by_user ? ' and viewedByMe=true' : '';
  const url = withQuery(`${google.endpoints.drive}/files`, {
    q: `(${types.join(' or ')}) and trashed=false${viewed}`,
    pageSize: clamp(top_k, 1, 50),
    fields: 'files(id,name,mimeType,webViewLink,createdTime,modifiedTime)',
    orderBy: 'modifiedTime desc',
  });
  const { files = [] } = await google.json<Drive.Schema$FileList>(
    url,
    failureOf('drive.recent_documents'),
  );
  const results = files.map((file) => ({
    title: file.name,
    url: buildFileUrl(file),
    created_at: file.createdTime,
    updated_at: file.modifiedTime,
  }));
  return toReply({ results });
}

export async function listDriveFolder(
  google: GoogleApi,
  { url: folder, top_k = 100 }: { url?: string; top_k?: number },
): Promise<string> {
  const label = 'drive.list_folder';
  const target = requireText(folder, 'url', label);
  const id = target.trim() === 'root' ? 'root' : parseDriveFileId(target);
  const url = withQuery(`${google.endpoints.drive}/files`, {
    q: `'${id}' in parents and trashed=false`,
    pageSize: clamp(top_k, 1, 1000),
    fields: 'files(id,name,mimeType,webViewLink,modifiedTime)',
    orderBy: 'modifiedTime desc',
    ...includingSharedDrives,
  });
  const { files = [] } = await google.json<Drive.Schema$FileList>(url, failureOf(label));
  return toReply({ files: files.map(toListEntry) });
}

export async function searchDrive(
  google: GoogleApi,
  { text, type, modified_after, page_size = 20, page_token }: DriveSearch,
): Promise<string> {
  const url = withQuery(`${google.endpoints.drive}/files`, {
    q: buildQuery({ text, type, modified_after }),
    pageSize: clamp(page_size, 1, 100),
    pageToken: page_token,
    fields: 'nextPageToken,files(id,name,mimeType,webViewLink,modifiedTime)',
    // Google orders the results of a text search by relevance and accepts no other order.
    orderBy: text ? undefined : 'modifiedTime desc',
    ...includingSharedDrives,
  });
  const label = failureOf('drive.search');
  const { files = [], nextPageToken } = await google.json<Drive.Schema$FileList>(url, label);
  return toReply({ count: files.length, files: files.map(toListEntry), nextPageToken });
}

export async function getDriveProfile(google: GoogleApi): Promise<string> {
  const about = await google.send(`${google.endpoints.drive}/about?fields=user`);
  if (about.ok) {
    const { user = {} } = (await about.json()) as Drive.Schema$About;
    const { permissionId: id, displayName: name, emailAddress: email, photoLink: picture } = user;
    return toReply({ id, name, email, picture });
  }
  await about.body?.cancel();
  const { sub, name, email, picture } = await google.json<UserInfo>(
    google.endpoints.userInfo,
    failureOf('drive.get_profile'),
  );
  return toReply({ id: sub, name, email, picture });
}

export async function getDriveFileMetadata(
  google: GoogleApi,
  { fileId, ...options }: MetadataOptions,
): Promise<string> {
  const label = 'drive.get_file_metadata';
  const url = withQuery(fileUrl(google, requireText(fileId, 'fileId', label)), options);
  const file = await google.json<Drive.Schema$File>(url, failureOf(label));
  return toReply({
    ...file,
    title: file.name,
    mime_type: file.mimeType,
    modified_time: file.modifiedTime,
    url: buildFileUrl(file),
  });
}

/** Returns what the other operations need to know of a file, also of one in a shared drive. */
export async function fetchFile(
  google: GoogleApi,
  id: string,
  label: string,
): Promise<Drive.Schema$File> {
  const url = withQuery(fileUrl(google, id), {
    fields: 'id,name,mimeType,size,parents,webViewLink',
    supportsAllDrives: true,
  });
  return google.json(url, failureOf(label));
}

export interface CommentListing {
  fileId: string;
  /** Names the calling operation in error messages. */
  label: string;
  include_deleted?: boolean;
  page_size?: number;
  page_token?: string;
}

export async function listDriveComments(
  google: GoogleApi,
  { fileId, label, include_deleted = false, page_size = 50, page_token }: CommentListing,
): Promise<string> {
  const entry = 'id,content,author(displayName),createdTime,deleted';
  const url = withQuery(`${fileUrl(google, requireText(fileId, 'fileId', label))}/comments`, {
    fields: `nextPageToken,comments(${entry},resolved,quotedFileContent(value),replies(${entry},action))`,
    includeDeleted: include_deleted,
    pageSize: clamp(page_size, 1, 100),
    pageToken: page_token,
  });
  const response = await google.send(url);
  await assertSuccess(response, failureOf(label));
  const { comments = [], nextPageToken } = (await response.json()) as Drive.Schema$CommentList;
  return toReply({ comments, nextPageToken });
}

export function fileUrl(google: GoogleApi, id: string): string {
  return `${google.endpoints.drive}/files/${encodeURIComponent(id)}`;
}

function toListEntry(file: Drive.Schema$File) {
  return {
    id: file.id,
    title: file.name,
    mime_type: file.mimeType,
    url: buildFileUrl(file),
    updated_at: file.modifiedTime,
  };
}

function buildQuery({ text, type, modified_after }: DriveSearch): string {
  const terms = ['trashed=false'];
  if (text) terms.push(`(name contains ${quote(text)} or fullText contains ${quote(text)})`);
  if (type) {
    const kinds: Record<string, string> = { folder: folderType, pdf: 'application/pdf' };
    terms.push(`mimeType=${quote(isNativeKind(type) ? nativeTypes[type] : (kinds[type] ?? type))}`);
  }
  if (modified_after) terms.push(`modifiedTime > ${quote(modified_after)}`);
  return terms.join(' and ');
}

function quote(text: string): string {
  return `'${text.replaceAll(/[\\']/g, String.raw`\$&`)}'`;
}
