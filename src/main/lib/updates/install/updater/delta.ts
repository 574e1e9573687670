import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { createDCtx, decompressUsingDict, freeDCtx, init } from '@bokuweb/zstd-wasm';
import type { VersionFile, VersionManifest } from '#shared/updates/release.ts';
import { readPieces } from './package-file.ts';

/** Says which files a delta contains, and which ones make up its dictionary. Both sides need the same answer. */
export function compareVersions(
  base: VersionManifest,
  next: VersionManifest,
): { dictionary: VersionFile[]; changed: VersionFile[]; kept: Map<string, VersionFile> } {
  const nextDigests = new Set(next.files.map(({ sha256 }) => sha256));
  const kept = new Map(base.files.map((file) => [file.sha256, file]));
  return {
    dictionary: base.files.filter(({ sha256 }) => !nextDigests.has(sha256)),
    changed: next.files.filter(({ sha256 }) => !kept.has(sha256)),
    kept,
  };
}

/**
 * Yields the contents of all files of the next version in its order, from the delta and the installed base. A piece is
 * valid until the next one.
 */
export async function* readDeltaContents(
  delta: { file: string; start: number; manifest: VersionManifest },
  base: { directory: string; manifest: VersionManifest },
): AsyncGenerator<Uint8Array> {
  const read = ({ path: file }: VersionFile): Buffer =>
    readFileSync(path.join(base.directory, file));
  const { dictionary, changed, kept } = compareVersions(base.manifest, delta.manifest);
  const changedContents =
    changed.length > 0 ? await decompress(delta, dictionary.map(read)) : undefined;
  let position = 0;
  for (const file of delta.manifest.files) {
    const old = kept.get(file.sha256);
    if (old) yield* readPieces(path.join(base.directory, old.path), old.size);
    else yield changedContents!.subarray(position, (position += file.size));
  }
}

async function decompress(
  { file, start }: { file: string; start: number },
  dictionary: readonly Buffer[],
): Promise<Uint8Array> {
  const compressed = (await readFile(file)).subarray(start);
  await init();
  const context = createDCtx();
  try {
    return decompressUsingDict(context, compressed, Buffer.concat(dictionary));
  } finally {
    freeDCtx(context);
  }
}
