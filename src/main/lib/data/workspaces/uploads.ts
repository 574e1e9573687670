import { randomUUID } from 'node:crypto';
import { constants, copyFile, mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { assertUnmoved, withPinnedPath } from '#platform/system/judged-path.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorCode } from '#shared/errors.ts';
import { trimText } from '#shared/trim-text.ts';
import { accessDenied } from './authorize-path.ts';
import { resolveManagedImageUploadRoot } from './managed-uploads.ts';

export interface Upload {
  name: string;
  bytes: Uint8Array;
}

const maxNameLength = 120;
/** File systems allow 255 bytes, of which the number of a copy takes some. A Chinese character has three. */
const maxNameBytes = 240;

/** Stores an attachment under its own name, adding a number if that name is taken. */
export async function saveUpload(root: string, chatId: string, upload: Upload): Promise<string> {
  return saveIn(await prepareUploadsDirectory(root, chatId), upload);
}

/** Stores an attachment outside the uploads, in a folder of its own, which nobody finds who does not know its path. */
export async function saveOwnersFile(
  root: string,
  chatId: string,
  upload: Upload,
): Promise<string> {
  const directory = await resolveInside(root, path.join(chatId, 'attached', randomUUID()));
  await mkdir(directory, { recursive: true });
  return saveIn(directory, upload);
}

function saveIn(directory: string, { name, bytes }: Upload): Promise<string> {
  // Made from the file's own name, the temporary one could be too long.
  const options = { temporaryPrefix: '.upload-' };
  return createUnderFreeName(directory, name, (file) => createFileAtomic(file, bytes, options));
}

/** Stores a copy of a file like `saveUpload`. */
export async function copyToUploads(
  root: string,
  chatId: string,
  upload: { name: string; source: string },
): Promise<string> {
  const directory = await prepareUploadsDirectory(root, chatId);
  return createUnderFreeName(directory, upload.name, async (file) => {
    try {
      await copyFile(upload.source, file, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      return true;
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return false;
      throw error;
    }
  });
}

/** Deletes an attachment that `saveUpload` stored. Throws `FILE_ACCESS_DENIED` for any other file. */
export async function removeUpload(root: string, chatId: string, file: string): Promise<void> {
  const directory = await resolveManagedImageUploadRoot(chatId, root);
  if (file !== path.join(directory, path.basename(file))) {
    throw accessDenied('The file is no upload of this conversation');
  }
  await rm(file, { force: true });
}

/**
 * Calls `create` with one name after the other until it returns true, and returns that file's path. Throws if a link has
 * taken the place of the directory.
 */
async function createUnderFreeName(
  directory: string,
  wanted: string,
  create: (file: string) => Promise<boolean>,
): Promise<string> {
  const { name, ext } = path.parse(toFileName(wanted));
  return withPinnedPath(await assertUnmoved(directory), async (pinned) => {
    for (let copy = 1; ; copy++) {
      const fileName = copy === 1 ? name + ext : `${name} (${copy})${ext}`;
      if (await create(path.join(pinned, fileName))) return path.join(directory, fileName);
    }
  });
}

/** Creates a chat's uploads directory and returns its real path. Throws if an agent has replaced it with a link. */
export async function prepareUploadsDirectory(root: string, chatId: string): Promise<string> {
  await mkdir(root, { recursive: true });
  await mkdir(await resolveInside(root, path.join(chatId, 'uploads')), { recursive: true });
  return resolveManagedImageUploadRoot(chatId, root);
}

/** Returns a name that every file system accepts and that contains no path separators. */
function toFileName(name: string): string {
  const plain = trimText(name.replaceAll(/[\p{Cc}\\/:*?"<>|]+/gu, '_'), /[.\s]/);
  const { name: stem, ext } = path.parse(plain);
  const ending = ext.slice(0, 20);
  const room = new Uint8Array(maxNameBytes - Buffer.byteLength(ending));
  // The encoder stops before a character that does not fit whole.
  const { read } = new TextEncoder().encodeInto(cutText(stem, maxNameLength), room);
  return (stem.slice(0, read) || 'file') + ending;
}
