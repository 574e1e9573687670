import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { ContainedFile } from '#main/lib/system/contained-files.ts';
import { openExamined } from '#main/lib/system/open-examined.ts';
import { copyPersonalAssetFromHandle } from './asset-copy.ts';
import { ReferenceKitCreateError } from './errors.ts';
import { freeName, nameKey, toAssetName } from './kit-names.ts';

/** A file that may become part of a kit. */
export interface AuthorizedAsset extends ContainedFile {
  /** The path as the agent gave it. */
  requested: string;
}

/** Copies the file that was authorised. Throws if another one has taken its place. */
export async function copyAuthorizedAsset(
  { absolute, device, inode, size }: ContainedFile,
  target: string,
  check: () => void,
): Promise<void> {
  const source = await openExamined(absolute, { dev: device, ino: inode });
  if (!source) {
    throw new ReferenceKitCreateError('save_failed', 'A file was replaced during the copy.');
  }
  try {
    await mkdir(path.dirname(target), { recursive: true });
    await copyPersonalAssetFromHandle(source, target, size, check);
  } finally {
    await source.close();
  }
}

/** Returns a path for a new file of the kit that none of `taken` has. */
export function chooseAssetPath(fileName: string, taken: Iterable<string>): string {
  // The thumbnails have a folder of this name.
  const keys = new Set([...taken, 'assets/covers'].map(nameKey));
  const name = toAssetName(fileName);
  const { name: stem, ext } = path.parse(name);
  return freeName(
    `assets/${name}`,
    (candidate) => keys.has(nameKey(candidate)),
    (number) => `assets/${stem}-${number}${ext}`,
  );
}
