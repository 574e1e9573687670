import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { DriveItem, Permission, UploadSession } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { assertUnmoved, readJudgedFile } from '#platform/system/judged-path.ts';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { field, lines } from '../tools/text.ts';
import { parseRangeEnd } from '../tools/time.ts';
import { rooted, type ToolCall } from '../tools/tool.ts';
import { buildDriveUploadPath, itemHint, resolveItem, toItemReference } from './drive-paths.ts';
import { listAudience } from './audience.ts';
import { formatPermission, itemInput } from './read-files.ts';
import { uploadOnce } from './upload-once.ts';
import { drivePartSize, uploadInParts } from './upload-session.ts';

const maxSimpleSize = 4 * 1024 ** 2;
const folderInput = z.string().default('/').describe(itemHint);

export const uploadFile = rooted({
  description: 'Upload a file from this computer.',
  shape: {
    file_path: z.string().describe('Absolute path'),
    folder: folderInput,
    name: z.string().optional().describe('Otherwise the file keeps its name'),
    if_exists: z.enum(['rename', 'replace', 'fail']).default('rename'),
  },
  run: async ({ file_path: localPath, folder, name, if_exists: conflict }, { graph }, root) => {
    if (!path.isAbsolute(localPath)) throw new Error('file_path must be an absolute path');
    const stats = await stat(localPath).catch(() => undefined);
    if (!stats?.isFile()) throw new Error(`There is no file ${localPath}`);
    const parent = await graph.get<DriveItem>(resolveItem(folder, root));
    const target = {
      driveId: parent.parentReference?.driveId ?? '',
      parentItemId: parent.id ?? '',
      fileName: name,
      localPath,
      conflictBehavior: conflict,
    };
    const { size } = stats;
    const options = { size, isRepeatable: size <= maxSimpleSize };
    const item = await uploadOnce(graph, target, options, (place) => upload(graph, place, size));
    return lines(
      `The file was uploaded as ${item?.name ?? name ?? path.basename(localPath)}.`,
      item && field('id', toItemReference(item)),
      field('Link', item?.webUrl),
    );
  },
  describe: async (input, { graph }, root) => {
    const { file_path: localPath, folder, name, if_exists: conflict } = input;
    const parent = await graph.get<DriveItem>(resolveItem(folder, root));
    const fileName = name ?? path.basename(localPath);
    return {
      readers: await listAudience(graph, parent),
      titles: [`${parent.name} › ${fileName}`],
      content: conflict === 'replace' ? 'Replaces a file of the same name' : undefined,
      attachments: [path.basename(localPath)],
    };
  },
});

async function upload(
  graph: GraphClient,
  target: Parameters<typeof buildDriveUploadPath>[0],
  size: number,
): Promise<DriveItem | undefined> {
  if (size <= maxSimpleSize) {
    const response = await graph.send(buildDriveUploadPath(target), {
      method: 'PUT',
      headers: { 'Content-Type': 'application/octet-stream' },
      body: await readJudgedFile(await assertUnmoved(target.localPath)),
      isTransfer: true,
    });
    return (await response.json()) as DriveItem;
  }
  const { conflictBehavior, ...place } = target;
  const session = await graph.post<UploadSession>(
    buildDriveUploadPath(place).replace(/\/content$/, '/createUploadSession'),
    { item: { '@microsoft.graph.conflictBehavior': conflictBehavior } },
  );
  return uploadInParts<DriveItem>(graph, session, {
    localPath: target.localPath,
    partSize: drivePartSize,
  });
}

export const createFolder = rooted({
  description: 'Create a folder.',
  shape: { name: z.string().min(1), folder: folderInput },
  run: async ({ name, folder }, { graph }, root) => {
    const item = await graph.post<DriveItem>(`${resolveItem(folder, root)}/children`, {
      name,
      folder: {},
      '@microsoft.graph.conflictBehavior': 'fail',
    });
    return lines('The folder was created.', field('id', toItemReference(item)));
  },
  describe: async ({ name, folder }, { graph }, root) => {
    const parent = await graph.get<DriveItem>(resolveItem(folder, root));
    return { ...(await describePlace(graph, parent)), titles: [`${parent.name} › ${name}`] };
  },
});

export const moveFile = rooted({
  description: 'Move a file or folder to another folder, or rename it.',
  shape: {
    item: itemInput,
    folder: z.string().optional().describe(itemHint),
    name: z.string().min(1).optional().describe('New name'),
  },
  run: async ({ item, folder, name }, { graph }, root) => {
    if (!folder && !name) throw new Error('Give a folder, a name, or both');
    const moved = await graph.patch<DriveItem>(resolveItem(item, root), {
      ...(folder && { parentReference: await readPlace(graph, resolveItem(folder, root)) }),
      ...(name && { name }),
    });
    return lines(`${moved.name} was changed.`, field('id', toItemReference(moved)));
  },
  describe: describePlacing,
});

export const copyFile = rooted({
  description: 'Copy a file or folder. The copy may appear a little later.',
  shape: { item: itemInput, folder: folderInput, name: z.string().min(1).optional() },
  run: async ({ item, folder, name }, { graph }, root) => {
    const parentReference = await readPlace(graph, resolveItem(folder, root));
    await graph.post(`${resolveItem(item, root)}/copy`, { parentReference, name });
    return 'The copy is being made. List the folder to see it.';
  },
  describe: describePlacing,
});

/** Tells who can read a file that gets another name, moves to another folder or is copied into one. */
async function describePlacing(
  { item, folder, name }: { item: string; folder?: string; name?: string },
  { graph }: ToolCall,
  root: string,
) {
  const file = await graph.get<DriveItem>(resolveItem(item, root));
  const title = [file.name, name && `→ ${name}`].filter(Boolean).join(' ');
  if (!folder) return { ...(await describePlace(graph, file)), titles: [title] };
  const target = await graph.get<DriveItem>(resolveItem(folder, root));
  return { ...(await describePlace(graph, target)), titles: [title, `→ ${target.name}`] };
}

async function describePlace(graph: GraphClient, item: DriveItem): Promise<CallDescription> {
  return { readers: await listAudience(graph, item), place: toItemReference(item) };
}

async function readPlace(graph: GraphClient, folder: string) {
  const { id, parentReference } = await graph.get<DriveItem>(folder);
  return { driveId: parentReference?.driveId, id };
}

export const deleteFile = rooted({
  description: 'Move a file or folder to the recycle bin.',
  shape: { item: itemInput },
  run: async ({ item }, { graph }, root) => {
    await graph.delete(resolveItem(item, root));
    return 'It was moved to the recycle bin.';
  },
  describe: async ({ item }, { graph }, root) => ({ titles: [await readName(graph, item, root)] }),
});

export const shareFile = rooted({
  description:
    'Give people access to a file or folder by e-mail, or create a link if no people are named.',
  shape: {
    item: itemInput,
    people: z.array(z.email()).optional(),
    can_edit: z.boolean().default(false),
    message: z.string().optional().describe('Text of the invitation'),
    link_for: z
      .enum(['organization', 'anonymous'])
      .default('organization')
      .describe('Who can open a link'),
    expires: z.iso.date().optional(),
  },
  run: async (input, { graph }, root) => {
    const { item, people, can_edit: canEdit, message, link_for: scope, expires } = input;
    const target = resolveItem(item, root);
    const expirationDateTime = expires && parseRangeEnd(expires).toISOString();
    if (!people?.length) {
      const type = canEdit ? 'edit' : 'view';
      const link = { type, scope, expirationDateTime };
      const permission = await graph.post<Permission>(`${target}/createLink`, link);
      return formatPermission(permission);
    }
    await graph.post(`${target}/invite`, {
      recipients: people.map((email) => ({ email })),
      roles: [canEdit ? 'write' : 'read'],
      message,
      requireSignIn: true,
      sendInvitation: true,
      expirationDateTime,
    });
    return 'The invitations were sent.';
  },
  describe: async (
    { item, people, link_for: scope, can_edit: canEdit, message, expires },
    { graph },
    root,
  ) => ({
    recipients: people?.length
      ? people
      : [scope === 'anonymous' ? 'Anybody with the link' : 'Everybody in the organisation'],
    titles: [await readName(graph, item, root)],
    content: lines(canEdit ? 'Can edit' : 'Can view', field('Until', expires), message),
  }),
});

export const removeAccess = rooted({
  description: "Take away somebody's access to a file or folder, or switch off a link.",
  shape: { item: itemInput, permission_id: z.string().describe('From the list of access') },
  run: async ({ item, permission_id: id }, { graph }, root) => {
    await graph.delete(`${resolveItem(item, root)}/permissions/${encodeURIComponent(id)}`);
    return 'The access was removed.';
  },
  describe: async ({ item, permission_id: id }, { graph }, root) => {
    const path = `${resolveItem(item, root)}/permissions/${encodeURIComponent(id)}`;
    const [permission] = formatPermission(await graph.get<Permission>(path)).split('\n');
    return { recipients: [permission ?? ''], titles: [await readName(graph, item, root)] };
  },
});

async function readName(graph: GraphClient, item: string, root: string): Promise<string> {
  const { name } = await graph.get<DriveItem>(resolveItem(item, root));
  return name ?? '';
}
