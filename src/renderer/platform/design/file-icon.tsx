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
import { createElement, forwardRef } from 'react';
import { lookupTable } from '#shared/lookup-table.ts';
import { Picture } from './picture.tsx';

/** People know the kinds of office files by these colours. */
const kinds: [LucideIcon, string | undefined, string][] = [
  [FileText, '--tint-blue', 'doc docx odt rtf pages'],
  [FileSpreadsheet, '--tint-green', 'csv tsv xls xlsx ods numbers'],
  [Presentation, '--tint-orange', 'ppt pptx odp key'],
  [FileText, '--tint-red', 'pdf'],
  [FileText, undefined, 'txt md'],
  [FileImage, '--tint-purple', 'png jpg jpeg gif webp svg bmp heic tif tiff'],
  [FilePlay, '--tint-pink', 'mp4 mov avi mkv webm'],
  [FileMusic, '--tint-pink', 'mp3 wav m4a ogg flac'],
  [FileArchive, '--tint-yellow', 'zip tar gz 7z rar'],
  [FileCode, undefined, 'html htm css js ts py sh json xml yaml yml sql'],
];

const iconsByExtension = lookupTable<LucideIcon>(
  Object.fromEntries(
    kinds.flatMap(([icon, tint, extensions]) => {
      const tinted = tint ? tintIcon(icon, `var(${tint})`) : icon;
      return extensions.split(' ').map((each) => [each, tinted]);
    }),
  ),
);

/** Gives an icon a colour of its own, whatever colour the text around it has. */
function tintIcon(icon: LucideIcon, color: string): LucideIcon {
  const fill = `color-mix(in srgb, ${color} 16%, transparent)`;
  return forwardRef((props, ref) => createElement(icon, { color, fill, ...props, ref }));
}

/** Returns the icon for a file's type. */
export function iconOfFile(name: string): LucideIcon {
  return iconsByExtension[name.split('.').at(-1)?.toLowerCase() ?? ''] ?? File;
}

export function FileIcon({ name, size = 16 }: { name: string; size?: number }) {
  return createElement(iconOfFile(name), { size, 'aria-hidden': true });
}

interface FilePictureProps {
  name: string;
  /** A picture of the file's content. */
  src?: string;
  onError?: () => void;
}

/** Fills its parent with a picture of the file, marked with the icon of its type, or with the icon alone. */
export function FilePicture({ name, src, onError }: FilePictureProps) {
  return src ? (
    <span className="relative size-full">
      <Picture
        src={src}
        alt=""
        decoding="async"
        className="size-full rounded-[inherit] object-cover object-top"
        onError={onError}
      />
      <span className="absolute right-0 bottom-0 rounded-tl-control rounded-br-[inherit] bg-raised p-0.5">
        <FileIcon name={name} size={14} />
      </span>
    </span>
  ) : (
    <FileIcon name={name} size={20} />
  );
}
