import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex, sha256OfFile } from '#main/lib/system/digest.ts';

/** Returns the path of a file below the root. Throws if its relative path or a link on the way could lead elsewhere. */
export async function resolveResourceFile(root: string, relativePath: string): Promise<string> {
  const segments = relativePath.split('/');
  const isUnsafe =
    relativePath.includes('\\') ||
    path.win32.isAbsolute(relativePath) ||
    segments.some((segment) => ['', '.', '..'].includes(segment));
  if (isUnsafe) throw new Error('Unsafe bundled resource path');
  let file = path.resolve(root);
  for (const segment of segments) {
    file = path.join(file, segment);
    if ((await lstat(file)).isSymbolicLink()) {
      throw new Error('Bundled resource path contains a symbolic link');
    }
  }
  if (!(await lstat(file)).isFile()) throw new Error('Bundled resource is not a file');
  return file;
}

/** Puts a program in place in one step. Throws, and changes nothing, if it is not the one that the digest names. */
export async function deployBundledFile(
  source: string,
  destination: string,
  sha256: string,
): Promise<void> {
  if (!(await lstat(source)).isFile()) throw new Error('Invalid bundled resource source');
  const program = await readFile(source);
  if (sha256Hex(program) !== sha256) throw new Error('Bundled copy checksum mismatch');
  await writeFileAtomic(destination, program, { mode: 0o755 });
}

/** Returns whether the file exists and has the digest. */
export async function verifyBundledFile(file: string, sha256: string): Promise<boolean> {
  return (await sha256OfFile(file).catch(() => undefined)) === sha256;
}
