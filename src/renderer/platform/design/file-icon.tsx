import {
  File,
  FileArchive,
  FileCode,
  FileImage,
  FileMusic,
  FilePlay,
  FileSpreadsheet,
  FileText,
  type LucideIcon,
  Presentation,
} from 'lucide-react';

const icons: [LucideIcon, string][] = [
  [FileText, 'txt md doc docx odt rtf pdf pages'],
  [FileSpreadsheet, 'csv tsv xls xlsx ods numbers'],
  [Presentation, 'ppt pptx odp key'],
  [FileImage, 'png jpg jpeg gif webp svg bmp heic tif tiff'],
  [FilePlay, 'mp4 mov avi mkv webm'],
  [FileMusic, 'mp3 wav m4a ogg flac'],
  [FileArchive, 'zip tar gz 7z rar'],
  [FileCode, 'html htm css js ts py sh json xml yaml yml sql'],
];

const iconsByExtension: Partial<Record<string, LucideIcon>> = Object.fromEntries(
  icons.flatMap(([icon, extensions]) => extensions.split(' ').map((each) => [each, icon])),
);

/** Returns the icon for a file's type. */
export function iconOfFile(name: string): LucideIcon {
  return iconsByExtension[extensionOf(name)] ?? File;
}

export function FileIcon({ name }: { name: string }) {
  const Icon = iconsByExtension[extensionOf(name)] ?? File;
  return <Icon size={16} aria-hidden />;
}

function extensionOf(name: string): string {
  return name.split('.').at(-1)?.toLowerCase() ?? '';
}
