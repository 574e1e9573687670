import type { ArtifactCategory } from './records.ts';

const extensionsByCategory: [ArtifactCategory, string][] = [
  ['image', 'png jpg jpeg jfif gif webp svg bmp ico tif tiff avif heic apng'],
  ['video', 'mp4 m4v mov avi mkv webm mpeg mpg'],
  ['web', 'html htm'],
  ['spreadsheet', 'csv tsv xls xlsx xlsm ods'],
  ['presentation', 'ppt pptx ppsx odp'],
  ['document', 'md markdown txt pdf doc docx odt rtf'],
  ['code', 'ts tsx js jsx json py go rs css yaml yml xml sh'],
  ['application', 'exe app dmg msi deb rpm hap'],
];

/** Returns the extension in lower case without its dot, or an empty string. */
export function extensionOf(path: string): string {
  return /[^/\\]\.([^./\\]+)$/.exec(path)?.[1]?.toLowerCase() ?? '';
}

export function categoryOfExtension(extension: string): ArtifactCategory {
  return (
    extensionsByCategory.find(([, known]) => known.split(' ').includes(extension))?.[0] ?? 'other'
  );
}

/** Returns a file's category. A known extension wins over the MIME type, by which ".ts" would be a video. */
export function categoryFor(path: string, mimeType = ''): ArtifactCategory {
  const category = categoryOfExtension(extensionOf(path));
  if (category !== 'other') return category;
  if (mimeType.startsWith('image/')) return 'image';
  return mimeType.startsWith('video/') ? 'video' : 'other';
}
