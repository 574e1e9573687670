import { constants, createReadStream } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { Archive } from '#platform/reader-process/archive.ts';

export interface ZipEntryInfo {
  name: string;
  /** The unpacked size in bytes. */
  size: number;
  /** The Unix mode, or 0 if the archive has none. */
  mode: number;
}

export interface ZipListing {
  entries: ZipEntryInfo[];
  /** Whether the archive has a manifest in our own format. */
  hasNewManifest: boolean;
  tooManyEntries: boolean;
}

export const MAX_NEW_PLUGIN_ZIP_ENTRIES = 4000;
export const NEW_MANIFEST_PATTERN = /^(?:[^/]+\/)?\.dovri-plugin\/plugin\.json$/;

const permissionBits = 0o777;

/** Lists the entries of an archive, up to the limit. Throws "Invalid plugin ZIP" if it cannot be read. */
export async function listEntries(zipBuffer: Buffer): Promise<ZipListing> {
  const { entries } = await Archive.open(zipBuffer).catch((cause: unknown) => {
    throw new Error('Invalid plugin ZIP', { cause });
  });
  return {
    entries: entries.slice(0, MAX_NEW_PLUGIN_ZIP_ENTRIES),
    hasNewManifest: entries.some(({ name }) =>
      NEW_MANIFEST_PATTERN.test(name.replaceAll('\\', '/')),
    ),
    tooManyEntries: entries.length > MAX_NEW_PLUGIN_ZIP_ENTRIES,
  };
}

/** Packs the content of a directory. Files keep the permissions that `entries` records for them. */
export async function zipDirectory(
  directory: string,
  entries: readonly Pick<ZipEntryInfo, 'name' | 'mode'>[] = [],
): Promise<Buffer> {
  const modes = new Map(
    entries.flatMap(({ name, mode }) =>
      mode === 0 ? [] : [[toKey(name), mode & permissionBits] as const],
    ),
  );
  const { default: yazl } = await import('yazl');
  const zip = new yazl.ZipFile();
  for (const name of await listFiles(directory)) {
    const mode = modes.get(name);
    zip.addReadStreamLazy(
      name,
      {
        compressionLevel: 6,
        ...(mode !== undefined && { mode: constants.S_IFREG | mode }),
      },
      (open) => open(null, createReadStream(path.join(directory, name))),
    );
  }
  zip.end();
  return buffer(zip.outputStream);
}

/** Returns the regular files below the directory. Links are left out, because they may lead anywhere. */
async function listFiles(directory: string, prefix = ''): Promise<string[]> {
  const entries = await readdir(path.join(directory, prefix), { withFileTypes: true });
  const files = await Promise.all(
    entries.map(async (entry) => {
      const name = path.posix.join(prefix, entry.name);
      if (entry.isDirectory()) return listFiles(directory, name);
      return entry.isFile() ? [name] : [];
    }),
  );
  return files.flat().toSorted();
}

function toKey(name: string): string {
  return name.replaceAll('\\', '/').replace(/\/$/, '');
}
