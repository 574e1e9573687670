import { mkdir, open, readdir, writeFile } from 'node:fs/promises';
import { constants } from 'node:fs';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';

interface PackageFile {
  /** Relative to the package directory, with "/" as the separator. */
  path: string;
  encoding: 'base64';
  content: string;
  mode: number;
}

/** The full content of a package, so that what is installed is exactly what was approved. */
export interface PackageSnapshot {
  files: PackageFile[];
  directories: string[];
}

const maxBytes = 50 * 1024 * 1024;

export async function readPackageSnapshot(directory: string): Promise<PackageSnapshot> {
  const snapshot: PackageSnapshot = { files: [], directories: [] };
  let size = 0;
  const readFolder = async (folder: string): Promise<void> => {
    const entries = await readdir(path.join(directory, folder), { withFileTypes: true });
    for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      const place = path.join(folder, entry.name);
      if (entry.isDirectory()) {
        snapshot.directories.push(place);
        await readFolder(place);
        continue;
      }
      // A link's target could change after the approval.
      if (!entry.isFile()) throw new CodedError('PACKAGE_ENTRY_UNSUPPORTED');
      const file = await readPlainFile(path.join(directory, place), maxBytes - size);
      size += file.bytes.length;
      snapshot.files.push({
        path: place.replaceAll(path.sep, '/'),
        encoding: 'base64',
        content: file.bytes.toString('base64'),
        mode: file.mode,
      });
    }
  };
  await readFolder('');
  return snapshot;
}

/** Writes a snapshot into a directory that is empty or does not exist yet. */
export async function writePackageSnapshot(
  { files, directories }: PackageSnapshot,
  destination: string,
): Promise<void> {
  await mkdir(destination, { recursive: true });
  for (const folder of directories) await mkdir(path.join(destination, folder));
  for (const { path: place, content, encoding, mode } of files) {
    await writeFile(path.join(destination, place), content, {
      encoding,
      mode: mode & 0o777,
      flag: 'wx',
    });
  }
}

async function readPlainFile(
  file: string,
  maxSize: number,
): Promise<{ bytes: Buffer; mode: number }> {
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const { size, mode } = await handle.stat();
    if (size > maxSize) throw new CodedError('PACKAGE_TOO_LARGE');
    return { bytes: await handle.readFile(), mode };
  } finally {
    await handle.close();
  }
}
