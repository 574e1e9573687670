import { createWriteStream } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { AppBuildError } from './errors.ts';

/** The time of every entry, so that unchanged files always make the same archive. */
const entryTime = new Date(1980, 0, 1);
const fileMode = 0o100644;

/**
 * Packs a folder with the contents of an application. Hidden files and "node_modules" stay out. Throws for a link, which
 * could lead to any file of this computer.
 */
export async function packAppFolder(folder: string, target: string): Promise<void> {
  const files = (await listFiles(folder, '')).toSorted();
  const { ZipFile } = await import('yazl');
  const zip = new ZipFile();
  const archive = zip.outputStream as Readable;
  // A file that vanishes meanwhile would otherwise leave the archive without an end.
  zip.on('error', (error: Error) => archive.destroy(error));
  for (const name of files) {
    const options = { mtime: entryTime, mode: fileMode, forceDosTimestamp: true };
    zip.addFile(path.join(folder, name), name, options);
  }
  zip.end();
  // Nothing is written through a link that stands there.
  await rm(target, { force: true });
  await pipeline(archive, createWriteStream(target, { flags: 'wx', mode: 0o600 }));
}

async function listFiles(folder: string, prefix: string): Promise<string[]> {
  const entries = await readdir(path.join(folder, prefix), { withFileTypes: true });
  const visible = entries.filter(({ name }) => !name.startsWith('.') && name !== 'node_modules');
  const names = visible.map(async (entry) => {
    const name = prefix + entry.name;
    if (entry.isDirectory()) return listFiles(folder, `${name}/`);
    if (entry.isFile()) return [name];
    throw new AppBuildError('APP_BUILD_INVALID', `"${name}" is not an ordinary file`);
  });
  return (await Promise.all(names)).flat();
}
