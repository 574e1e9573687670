import { REFERENCE_KIT_DOCUMENT_FILENAME } from './types.ts';

const coverFolder = 'assets/covers';

/** Returns the path if it names a file in the folder `assets` of a kit, and otherwise undefined. */
export function assetPath(value: string | null | undefined): string | undefined {
  const [folder, ...segments] = value?.split('/') ?? [];
  const isValid =
    folder === 'assets' &&
    segments.length > 0 &&
    segments.every((segment) => !['', '.', '..'].includes(segment)) &&
    !/[\\\p{Cc}]/u.test(value!);
  return isValid ? value! : undefined;
}

/** Returns the path of a file that may be read from a kit: its document or one of its assets. */
export function readablePath(value: string): string | undefined {
  return value === REFERENCE_KIT_DOCUMENT_FILENAME ? value : assetPath(value);
}

/** Returns the path of the small picture of the cover at this position. */
export function personalThumbnailPath(position: number): string {
  return `${coverFolder}/${position + 1}.jpg`;
}

export function isCoverFolder(path: string): boolean {
  return path.toLowerCase() === coverFolder;
}
