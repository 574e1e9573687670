import { readFile, stat } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { CodedError } from '#shared/errors.ts';
import { collectPackageFiles } from '../../plugins/package/package-files.ts';

export const SHARE_SIZE_LIMIT = 30 * 1024 * 1024;
const maxUnpackedBytes = 8 * SHARE_SIZE_LIMIT;

const excludedDirectories = ['.cache', '.idea', '.vscode', 'dist-info', 'logs', 'tmp'];
const excludedFiles = ['.gitignore', '.skill-metadata.yaml'];
const excludedExtensions = ['.bak', '.log', '.sqlite', '.tmp'];
const excludedPrefixes = ['.env', '~$'];

/** Zips a skill for others. Leaves out links, files with secrets and what only this computer needs. */
export async function packageSkillToZip(skillDir: string, rootName: string): Promise<Buffer> {
  const { default: yazl } = await import('yazl');
  const zip = new yazl.ZipFile();
  let total = 0;
  for (const { source, relative } of await collectPackageFiles(skillDir, false)) {
    const name = relative.replaceAll('\\', '/');
    if (isLeftOut(name)) continue;
    const { size, mode } = await stat(source);
    total += size;
    // Such a folder would fill the memory and still be too large when compressed.
    if (total > maxUnpackedBytes) assertShareSize(total);
    zip.addBuffer(await readFile(source), `${rootName}/${name}`, { compressionLevel: 6, mode });
  }
  zip.end();
  return buffer(zip.outputStream);
}

/** Throws if a package is too large to be shared. */
export function assertShareSize(bytes: number): void {
  if (bytes <= SHARE_SIZE_LIMIT) return;
  const mebibytes = (bytes / 1024 / 1024).toFixed(2);
  throw new CodedError('SHARE_SIZE_EXCEEDED', { message: `SHARE_SIZE_EXCEEDED:${mebibytes}` });
}

/** Throws if a package in base64 is too long, before it is decoded. */
export function assertShareTextSize(text: string): void {
  const limit = Math.ceil((SHARE_SIZE_LIMIT * 4) / 3) + 4;
  if (text.length > limit) throw new CodedError('SHARE_SIZE_EXCEEDED');
}

function isLeftOut(relative: string): boolean {
  const [top = ''] = relative.split('/');
  const name = relative.split('/').at(-1) ?? '';
  return (
    (top !== name && excludedDirectories.includes(top)) ||
    excludedFiles.includes(name) ||
    excludedExtensions.some((extension) => name.endsWith(extension)) ||
    excludedPrefixes.some((prefix) => name.startsWith(prefix))
  );
}
