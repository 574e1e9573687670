import type { drive_v3 as Drive } from '@googleapis/drive';
import { type GoogleApi, type GoogleRequest, toReply, withQuery } from '../google-api.ts';
import { assertSuccess } from '../error-text.ts';
import { parseDriveFileId } from './drive-id.ts';
import { buildFileUrl, failureOf, folderType } from './file-types.ts';
import { fetchFile, fileUrl } from './read-files.ts';

const replyFields = { fields: 'id,name,mimeType,webViewLink', supportsAllDrives: true };

/** Shares the file by a link that needs no sign-in. */
export const anyoneWithLink = 'anyone_with_link';

export async function createDriveFolder(
  google: GoogleApi,
  { name, parent = 'root' }: { name: string; parent?: string },
): Promise<string> {
  const parents = [toFolderId(parent)];
  const url = withQuery(`${google.endpoints.drive}/files`, replyFields);
  const json = { name, mimeType: folderType, parents };
  return changeFile(google, url, 'drive.create_folder', { method: 'POST', json });
}

export async function copyDriveFile(
  google: GoogleApi,
  { file, name, folder }: { file: string; name?: string; folder?: string },
): Promise<string> {
  const url = withQuery(`${fileUrl(google, parseDriveFileId(file))}/copy`, replyFields);
  const json = { name, parents: folder ? [toFolderId(folder)] : undefined };
  return changeFile(google, url, 'drive.copy_file', { method: 'POST', json });
}

export async function moveDriveFile(
  google: GoogleApi,
  { file, folder }: { file: string; folder: string },
): Promise<string> {
  const label = 'drive.move_file';
  const id = parseDriveFileId(file);
  const { parents = [] } = await fetchFile(google, id, label);
  const url = withQuery(fileUrl(google, id), {
    ...replyFields,
    addParents: toFolderId(folder),
    removeParents: parents?.join(',') || undefined,
  });
  return changeFile(google, url, label, { method: 'PATCH', json: {} });
}

export async function renameDriveFile(
  google: GoogleApi,
  { file, name }: { file: string; name: string },
): Promise<string> {
  const url = withQuery(fileUrl(google, parseDriveFileId(file)), replyFields);
  return changeFile(google, url, 'drive.rename_file', { method: 'PATCH', json: { name } });
}

export async function trashDriveFile(
  google: GoogleApi,
  { file }: { file: string },
): Promise<string> {
  const url = withQuery(fileUrl(google, parseDriveFileId(file)), replyFields);
  return changeFile(google, url, 'drive.trash_file', { method: 'PATCH', json: { trashed: true } });
}

export async function addDriveComment(
  google: GoogleApi,
  input: { file: string; comment: string; reply_to_comment_id?: string },
): Promise<string> {
  const { file, comment: content, reply_to_comment_id: commentId } = input;
  const comments = `${fileUrl(google, parseDriveFileId(file))}/comments`;
  const target = commentId ? `${comments}/${encodeURIComponent(commentId)}/replies` : comments;
  const url = withQuery(target, { fields: 'id' });
  const failure = failureOf('drive.add_comment');
  const created = await google.json<Drive.Schema$Comment>(url, failure, {
    method: 'POST',
    json: { content },
  });
  return toReply({ status: 'commented', comment_id: commentId ?? created.id });
}

export async function listDriveAccess(
  google: GoogleApi,
  { file }: { file: string },
): Promise<string> {
  const people = await fetchPermissions(google, parseDriveFileId(file), 'drive.list_access');
  return toReply({
    access: people.map((permission) => ({
      who: nameGrantee(permission),
      name: permission.displayName,
      role: permission.role,
    })),
  });
}

export function nameGrantee({ type, emailAddress, domain }: Drive.Schema$Permission): string {
  return emailAddress ?? domain ?? (type === 'anyone' ? anyoneWithLink : (type ?? ''));
}

/** Gives a person access and tells them by mail, or makes a link that works for everybody. */
export async function shareDriveFile(
  google: GoogleApi,
  input: { file: string; share_with: string; role: string; message?: string },
): Promise<string> {
  const { file, share_with: recipient, role, message } = input;
  const id = parseDriveFileId(file);
  const isLink = recipient === anyoneWithLink;
  const url = withQuery(`${fileUrl(google, id)}/permissions`, {
    supportsAllDrives: true,
    sendNotificationEmail: isLink ? undefined : true,
    emailMessage: isLink ? undefined : message,
  });
  const json = isLink ? { type: 'anyone', role } : { type: 'user', role, emailAddress: recipient };
  const label = 'drive.share_file';
  const request = { method: 'POST', json, operation: label };
  // Read first, because a failure after the invitation would have it sent again.
  const shared = await fetchFile(google, id, label);
  await assertSuccess(await google.send(url, request), failureOf(label));
  return toReply({ status: 'shared', shared_with: recipient, role, url: buildFileUrl(shared) });
}

export async function removeDriveAccess(
  google: GoogleApi,
  { file, remove_from: person }: { file: string; remove_from: string },
): Promise<string> {
  const label = 'drive.remove_access';
  const id = parseDriveFileId(file);
  const permissions = await fetchPermissions(google, id, label);
  const found = permissions.find(({ type, emailAddress }) =>
    person === anyoneWithLink
      ? type === 'anyone'
      : emailAddress?.toLowerCase() === person.toLowerCase(),
  );
  if (!found?.id) throw new Error(`${label}: ${person} has no access of their own to this file`);
  const url = `${fileUrl(google, id)}/permissions/${encodeURIComponent(found.id)}`;
  const request = { method: 'DELETE', operation: label };
  const response = await google.send(withQuery(url, { supportsAllDrives: true }), request);
  await assertSuccess(response, failureOf(label));
  return toReply({ status: 'access_removed', removed_from: person });
}

async function fetchPermissions(
  google: GoogleApi,
  id: string,
  label: string,
): Promise<Drive.Schema$Permission[]> {
  const url = withQuery(`${fileUrl(google, id)}/permissions`, {
    fields: 'permissions(id,type,role,emailAddress,displayName,domain)',
    pageSize: 100,
    supportsAllDrives: true,
  });
  const list = await google.json<Drive.Schema$PermissionList>(url, failureOf(label));
  return list.permissions ?? [];
}

async function changeFile(
  google: GoogleApi,
  url: string,
  label: string,
  request: GoogleRequest,
): Promise<string> {
  const file = await google.json<Drive.Schema$File>(url, failureOf(label), {
    ...request,
    operation: label,
  });
  return toReply({
    id: file.id,
    title: file.name,
    mime_type: file.mimeType,
    url: buildFileUrl(file),
  });
}

function toFolderId(folder: string): string {
  return folder === 'root' ? folder : parseDriveFileId(folder);
}
