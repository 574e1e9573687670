import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import {
  type ContainedFile,
  inspectContainedDirectory,
  inspectContainedFile,
  listContainedFiles,
  readContainedFile,
} from '#main/lib/system/contained-files.ts';
import type { ReferenceKitFileKind } from '#shared/reference-kits/records.ts';
import { assetPath, isCoverFolder, readablePath } from './asset-paths.ts';
import { ReferenceKitDataError, ReferenceKitLocalReadError, withFailureCode } from './errors.ts';

export const inspectLocalDirectory = inspectContainedDirectory;

/** Finds a kit's document or one of its assets. Throws a `ReferenceKitLocalReadError` for anything else. */
export async function inspectLocalFile(
  kitDirectory: string,
  relativePath: string,
): Promise<ContainedFile> {
  return inspectContainedFile(kitDirectory, requireReadable(relativePath));
}

/** Reads what `inspectLocalFile` finds, up to `maxBytes`. */
export async function readLocalFileBytes(
  kitDirectory: string,
  relativePath: string,
  maxBytes: number,
): Promise<Buffer> {
  return readContainedFile(kitDirectory, requireReadable(relativePath), maxBytes);
}

function requireReadable(relativePath: string): string {
  const readable = readablePath(relativePath);
  if (!readable) throw new ReferenceKitLocalReadError('denied');
  return readable;
}

/** Returns the paths of a kit's assets in sorted order. The small pictures of the covers count only if asked for. */
export async function scanPersonalAssets(
  kitDirectory: string,
  { limit = Infinity, includeCovers = false }: { limit?: number; includeCovers?: boolean } = {},
): Promise<string[]> {
  const found: string[] = [];
  const scan = async (folder: string): Promise<void> => {
    for (const name of await listNames(path.join(kitDirectory, folder))) {
      if (found.length >= limit) return;
      const file = assetPath(`${folder}/${name}`);
      if (!file) continue;
      const isFile = await inspectLocalFile(kitDirectory, file).then(
        () => true,
        () => false,
      );
      if (isFile) found.push(file);
      else if (includeCovers || !isCoverFolder(file)) await scan(file);
    }
  };
  await scan('assets');
  return found;
}

/** Returns nothing for a folder that is missing or a link. */
async function listNames(directory: string): Promise<string[]> {
  try {
    return (await lstat(directory)).isDirectory() ? (await readdir(directory)).toSorted() : [];
  } catch {
    return [];
  }
}

/** Returns the sizes of the files below a staging folder. Throws "invalidResponse" if there is anything else, such as a link. */
export async function inspectFiles(directory: string): Promise<Map<string, number>> {
  return withFailureCode('inspect-staging', 'readFailed', async () => {
    try {
      return await listContainedFiles(directory);
    } catch (error) {
      // A cause means that the disk failed.
      const isInvalid =
        error instanceof ReferenceKitLocalReadError && (!error.cause || error.code === 'not_found');
      throw isInvalid ? new ReferenceKitDataError('invalidResponse', { cause: error }) : error;
    }
  });
}

const marketKinds: Readonly<Record<string, ReferenceKitFileKind | undefined>> = {
  1: 'image',
  2: 'video',
  3: 'audio',
  5: 'document',
};
const extensionsByKind = {
  text: 'txt md markdown csv json yaml yml xml log',
  document: 'pdf ppt pptx doc docx xls xlsx html htm rtf odt',
};
const mediaExtensionsByKind = {
  image: 'png jpg jpeg gif webp avif bmp svg',
  video: 'mp4 webm mov m4v ogv',
  audio: 'mp3 wav ogg m4a flac aac',
};

/** Returns the kind of a file from the market, which sends a code for the usual types. */
export function resourceKind(file: {
  fileType: string | number;
  fileName: string;
  fileFormat?: string;
}): ReferenceKitFileKind {
  const extension = extensionOf(file.fileName) || (file.fileFormat?.toLowerCase() ?? '');
  return marketKinds[file.fileType] ?? findKind(extensionsByKind, extension) ?? 'other';
}

export function personalKind(file: string): ReferenceKitFileKind {
  return (
    findKind(mediaExtensionsByKind, extensionOf(file)) ??
    resourceKind({ fileType: '6', fileName: file })
  );
}

/** Returns whether kits hold files with this extension. */
export function isKnownExtension(extension: string): boolean {
  const kinds = { ...extensionsByKind, ...mediaExtensionsByKind };
  return findKind(kinds, extension) !== undefined;
}

/** Returns the text after the last dot of a file's name, in lower case. */
export function extensionOf(file: string): string {
  return path.posix
    .extname(`_${path.posix.basename(file)}`)
    .slice(1)
    .toLowerCase();
}

function findKind<Kind extends string>(
  extensions: Readonly<Record<Kind, string>>,
  extension: string,
): Kind | undefined {
  const kinds = Object.keys(extensions) as Kind[];
  return kinds.find((kind) => extensions[kind].split(' ').includes(extension));
}
