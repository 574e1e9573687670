import path from 'node:path';
import { trimTextEnd } from '#shared/trim-text.ts';

const maxNameLength = 120;
const maxExtensionLength = 20;

/** Returns a name that every file system accepts, with its extension. It never hides the file, which other programs might obey. */
export function sanitizeFileName(name: string): string {
  const plain = name.replaceAll(/[/\\:*?"<>|\p{Cc}\p{Cf}]/gu, '_').replaceAll(/\s+/g, ' ');
  const clean = trimTextEnd(plain, /[. ]/).trim().replace(/^\.+/, '_');
  if (!clean) return 'download';
  const ending = path.extname(clean);
  // A long name can have a dot in the middle of a sentence.
  const extension = ending.length > maxExtensionLength ? '' : ending;
  const stem = Array.from(clean.slice(0, clean.length - extension.length)).slice(0, maxNameLength);
  // File systems count bytes, of which a Chinese character has three.
  while (Buffer.byteLength(stem.join('') + extension) > maxNameLength) stem.pop();
  return stem.join('') + extension;
}
