import { validateFolderName } from './skill-records.ts';

/** Makes a folder name from any name. It is empty if nothing usable is left. */
export function toFolderName(name: string): string {
  const folderName = name
    .trim()
    // Rows of hyphens take time by the square of their length.
    .slice(0, 1000)
    .replaceAll(/[^\p{L}\p{Nd}._-]+/gu, '-')
    .replaceAll(/\.{2,}/g, '.')
    .replaceAll(/^[.-]+|[.-]+$/g, '')
    .slice(0, 64)
    .replace(/(?<![.-])[.-]+$/, '');
  return validateFolderName(folderName) ? folderName : '';
}
