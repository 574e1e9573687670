import { posix, win32 } from 'node:path';

/** Converts a `file:` URI to a local path, even a malformed one. Any other text is returned unchanged. */
export function fromFileUri(text: string, platform: string = process.platform): string {
  if (!/^file:/i.test(text)) return text;
  const path = readPath(text).replace(/^\/(?=[a-z]:[\\/])/i, '');
  return platform === 'win32' ? path.replaceAll(posix.sep, win32.sep) : path;
}

function readPath(uri: string): string {
  if (!URL.canParse(uri)) return decode(uri.slice('file://'.length));
  const { host, pathname } = new URL(uri);
  return (host && `//${host}`) + decode(pathname);
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
