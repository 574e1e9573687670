import type { RelativeFile } from './folder-entries.ts';
import { UploadError } from './upload-error.ts';

const maxEntries = 2000;
const maxBytes = 500 * 1024 * 1024;

/** Unpacks a zip archive in memory. Throws if it is damaged or would grow beyond bounds. */
export async function extractZipArchive(archive: File): Promise<{ files: RelativeFile[] }> {
  const { unzip } = await import('fflate');
  const content = new Uint8Array(await archive.arrayBuffer());
  let entries = 0;
  let bytes = 0;
  let isTooLarge = false;
  const unpacked = await new Promise<Record<string, Uint8Array>>((resolve, reject) => {
    const filter = ({ name, originalSize }: { name: string; originalSize: number }): boolean => {
      if (name.endsWith('/') || isHidden(name)) return false;
      entries++;
      bytes += originalSize;
      isTooLarge ||= entries > maxEntries || bytes > maxBytes;
      return !isTooLarge;
    };
    unzip(content, { filter }, (error, files) => (error ? reject(error) : resolve(files)));
  }).catch((error: unknown) => {
    throw new UploadError('archive', `The archive could not be opened: ${String(error)}`);
  });
  if (isTooLarge) throw new UploadError('too-large', `The archive is too large: ${archive.name}`);
  return {
    files: Object.entries(unpacked).map(([name, data]) => {
      const relativePath = decodeName(name);
      const fileName = relativePath.split('/').at(-1) ?? relativePath;
      return { file: new File([new Uint8Array(data)], fileName), relativePath };
    }),
  };
}

/** Archives from a Mac hold a second, hidden file for each of theirs. */
function isHidden(name: string): boolean {
  return name.split('/').some((segment) => segment.startsWith('.') || segment === '__MACOSX');
}

/** The library reads unmarked names byte by byte, but Windows writes them in the system's encoding. */
function decodeName(name: string): string {
  const codes = Array.from(name, (letter) => letter.codePointAt(0) ?? 0);
  if (codes.every((code) => code < 0x80) || codes.some((code) => code > 0xff)) return name;
  const bytes = Uint8Array.from(codes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}
