import mimeTypes from 'mime-types';
import { categoryFor, extensionOf } from '#shared/artifact-space/categories.ts';

interface FileKind {
  mimeType: string;
  /** What can show the file: one of the viewers of a preview, or "none". */
  viewer: string;
}

const officeTypes = /officedocument|msword|ms-excel|ms-powerpoint|opendocument|rtf/;

/** Returns what a file is, by its name alone. */
export function describeFile(path: string): FileKind {
  const mimeType = mimeTypes.lookup(path) || 'application/octet-stream';
  const category = categoryFor(path, mimeType);
  // By its extension alone, TypeScript would be a video.
  if (category === 'code') return { mimeType: 'text/plain', viewer: 'text' };
  if (category === 'image' || category === 'video') return { mimeType, viewer: category };
  if (category === 'web') return { mimeType, viewer: 'html_sandbox' };
  if (mimeType.startsWith('audio/')) return { mimeType, viewer: 'audio' };
  if (extensionOf(path) === 'pdf') return { mimeType, viewer: 'pdf' };
  if (officeTypes.test(mimeType)) return { mimeType, viewer: 'office' };
  return { mimeType, viewer: mimeType.startsWith('text/') ? 'text' : 'none' };
}
