import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { type Zippable, unzipSync, zipSync } from 'fflate';
import { digestOf, type PackageFiles } from './package-files.ts';

/** `tools` are the command-line tools of connectors. */
export type PackageKind = 'skills' | 'plugins' | 'apps' | 'tools' | 'workbenches';

export interface MarketPackage {
  id: string;
  kind: PackageKind;
  files: PackageFiles;
  zip: Uint8Array;
  sha256: string;
  modifiedAt: number;
}

interface Cached {
  signature: string;
  /** Undefined if it cannot be read. */
  package?: MarketPackage;
}

/** The number of the system whose permissions an entry has. */
const unix = 3;
const archiveName = /\.(?:zip|nkapp)$/;
const maxUnpackedBytes = 128 * 1024 * 1024;
/** The time of every entry, so that unchanged files always make the same archive. */
const entryTime = new Date(1980, 1, 1);

/** Reads the packages in some folders: each is a directory or a zip archive. An earlier folder wins. */
export class PackageStore {
  readonly #folders: readonly string[];
  readonly #cache = new Map<string, Cached>();

  constructor(folders: readonly string[]) {
    this.#folders = folders;
  }

  list(kind: PackageKind): MarketPackage[] {
    const packages = new Map<string, MarketPackage>();
    for (const folder of this.#folders) {
      const root = path.join(folder, kind);
      for (const name of listNames(root)) {
        const found = this.#read(kind, path.join(root, name));
        if (found && !packages.has(found.id)) packages.set(found.id, found);
      }
    }
    return Array.from(packages.values());
  }

  find(kind: PackageKind, id: string): MarketPackage | undefined {
    return this.list(kind).find((one) => one.id === id);
  }

  /** A package that cannot be read is left out, and reported again only after it has changed. */
  #read(kind: PackageKind, source: string): MarketPackage | undefined {
    const cached = this.#cache.get(source);
    let signature = '';
    try {
      const isZip = archiveName.test(source);
      const names = isZip ? [''] : listFiles(source);
      const stats = names.map((name) => statSync(path.join(source, name)));
      signature = stats.map(({ mtimeMs, size }, at) => [names[at], mtimeMs, size]).join('\n');
      if (cached?.signature === signature) return cached.package;
      const id = path.basename(source).replace(archiveName, '');
      const zip = isZip ? readFileSync(source) : packDirectory(source, id, names);
      const modifiedAt = Math.max(...stats.map(({ mtimeMs }) => mtimeMs));
      const found = { id, kind, zip, modifiedAt, files: readZip(zip), sha256: digestOf(zip) };
      this.#cache.set(source, { signature, package: found });
      return found;
    } catch (error) {
      if (cached?.signature !== signature) {
        console.error(`Local services: the market package ${source} cannot be read.`, error);
      }
      this.#cache.set(source, { signature });
      return undefined;
    }
  }
}

/** Returns a folder in `resources`, whether this runs from the sources or from a build. */
export function findShippedPackages(name: string): string {
  for (let directory = import.meta.dirname; ; directory = path.dirname(directory)) {
    const folder = path.join(directory, 'resources', name);
    if (existsSync(folder) || directory === path.dirname(directory)) return folder;
  }
}

/** Returns the files of a package by their path, without the directory that holds them all. */
export function readZip(zip: Uint8Array): PackageFiles {
  let total = 0;
  const entries = Object.entries(
    unzipSync(zip, {
      filter({ name, size, originalSize }) {
        // An uncompressed file may declare less than it has.
        total += Math.max(size, originalSize);
        if (total > maxUnpackedBytes) throw new Error('The package is too large');
        return !name.endsWith('/') && !name.startsWith('__MACOSX/');
      },
    }),
  );
  const [top = ''] = entries[0]?.[0].split('/') ?? [];
  const isNested = entries.every(([name]) => name.startsWith(`${top}/`));
  return new Map(
    entries.map(([name, content]) => [isNested ? name.slice(top.length + 1) : name, content]),
  );
}

function packDirectory(directory: string, id: string, names: readonly string[]): Uint8Array {
  const entries: Zippable = {};
  for (const name of names) {
    const file = path.join(directory, name);
    const mode = statSync(file).mode & 0o111 ? 0o100755 : 0o100644;
    entries[`${id}/${name}`] = [
      readFileSync(file),
      { mtime: entryTime, level: 6, os: unix, attrs: mode * 2 ** 16 },
    ];
  }
  return zipSync(entries);
}

function listNames(root: string): string[] {
  try {
    return readdirSync(root)
      .filter((name) => !name.startsWith('.'))
      .toSorted();
  } catch {
    return [];
  }
}

function listFiles(directory: string): string[] {
  return readdirSync(directory, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(directory, path.join(entry.parentPath, entry.name)))
    .map((name) => name.split(path.sep).join('/'))
    .toSorted();
}
