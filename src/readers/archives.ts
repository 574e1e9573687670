import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { on, once } from 'node:events';
import path from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Parser, ReadEntry } from 'tar';
import type { ArchiveEntry, FileRequests } from '#platform/reader-process/requests.ts';
import { decodeEntryFileName } from './zip-entry-names.ts';

interface Item {
  entry: ArchiveEntry;
  open: () => Promise<Readable> | Readable;
}

const unixExecutable = 0o111;
const directoryMode = 0o040000;
const dosDirectory = 0x10;
const encrypted = 0x1;
const compressionMethods = [0, 8];
const typeModes: Partial<Record<string, number>> = {
  File: 0o100000,
  OldFile: 0o100000,
  Directory: directoryMode,
  Link: 0o100000,
  SymbolicLink: 0o120000,
};
const otherMode = 0o020000;

const walkers = { zip: walkZip, tar: walkTar };

export async function listEntries({
  file,
  format,
  maxEntries,
  maxBytes,
}: FileRequests['archiveEntries']['input'] & { file: string }): Promise<ArchiveEntry[]> {
  const entries: ArchiveEntry[] = [];
  let bytes = 0;
  for await (const { entry } of walkers[format](file)) {
    entries.push(entry);
    bytes += entry.size;
    if (entries.length > maxEntries || bytes > maxBytes) break;
  }
  return entries;
}

export async function readEntry({
  file,
  format,
  index,
  size,
  maxBytes,
}: FileRequests['archiveFile']['input'] & { file: string }): Promise<string[]> {
  for await (const { entry, open } of walkers[format](file)) {
    if (entry.index !== index) continue;
    if (entry.size !== size) break;
    const pieces: string[] = [];
    let bytes = 0;
    for await (const piece of (await open()) as AsyncIterable<Buffer>) {
      pieces.push(piece.toString('base64'));
      bytes += piece.length;
      if (bytes >= maxBytes) break;
    }
    return pieces;
  }
  throw new Error('The archive has changed');
}

export async function unpackEntries({
  file,
  format,
  directory,
  files,
}: FileRequests['unpack']['input'] & { file: string }): Promise<null> {
  const wanted = new Map(files.map(([index, size, target]) => [index, { size, target }]));
  for await (const { entry, open } of walkers[format](file)) {
    const found = wanted.get(entry.index);
    if (!found) continue;
    if (entry.size !== found.size) break;
    const target = path.join(directory, found.target);
    const isDirectory = entry.name.endsWith('/');
    await mkdir(isDirectory ? target : path.dirname(target), { recursive: true });
    // Packages call their scripts by name.
    const mode = 0o666 | (entry.mode & unixExecutable);
    if (!isDirectory)
      await pipeline(await open(), createWriteStream(target, { flags: 'wx', mode }));
    wanted.delete(entry.index);
    if (wanted.size === 0) break;
  }
  if (wanted.size > 0) throw new Error('The archive has changed');
  return null;
}

async function* walkZip(file: string): AsyncGenerator<Item> {
  const { openPromise } = await import('yauzl');
  // The names are decoded here, and judged by whoever unpacks the archive.
  const zip = await openPromise(file, { decodeStrings: false });
  let index = 0;
  try {
    for await (const entry of zip.eachEntry()) {
      const { externalFileAttributes: attributes, compressionMethod } = entry;
      const isEncrypted = (entry.generalPurposeBitFlag & encrypted) !== 0;
      yield {
        entry: {
          index: index++,
          name: decodeEntryFileName(entry),
          size: entry.uncompressedSize,
          mode: attributes >>> 16 || (attributes & dosDirectory ? directoryMode : 0),
          ...((isEncrypted || !compressionMethods.includes(compressionMethod)) && {
            isUnsupported: true,
          }),
        },
        open: () => zip.openReadStreamPromise(entry),
      };
    }
  } finally {
    zip.close();
  }
}

async function* walkTar(file: string): AsyncGenerator<Item> {
  const { Parser: TarParser } = await import('tar');
  const parser = new TarParser({ strict: true });
  const stop = new AbortController();
  const entries = on(parser, 'entry', { close: ['end'] }) as AsyncIterable<[ReadEntry]>;
  const feeding = feed(parser, file, stop.signal).catch((error: unknown) => {
    if (!stop.signal.aborted) parser.emit('error', error);
  });
  let index = 0;
  try {
    for await (const [entry] of entries) {
      const mode = typeModes[entry.type] ?? otherMode;
      const isDirectory = mode === directoryMode;
      yield {
        entry: {
          index: index++,
          name: isDirectory ? entry.path.replace(/(?<!\/)\/*$/, '/') : entry.path,
          size: entry.size,
          mode: mode | ((entry.mode ?? 0) & 0o777),
          ...(entry.linkpath && { linkTarget: entry.linkpath }),
        },
        open: () => Readable.from(entry),
      };
      entry.resume();
    }
  } finally {
    stop.abort();
    await feeding;
  }
}

/** The parser holds back an entry until the one before it was read. */
async function feed(parser: Parser, file: string, signal: AbortSignal): Promise<void> {
  for await (const chunk of createReadStream(file, { signal })) {
    if (!parser.write(chunk as Buffer)) await once(parser, 'drain', { signal });
  }
  parser.end();
}
