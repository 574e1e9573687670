import { createHash, type KeyObject, sign } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { formatSignatureComment } from '#shared/apps/signature-comment.ts';
import { temporaryDirectory } from '#test/temporary.ts';

const sampleId = 'com.nuvikwork.follow-ups';
const sampleDirectory = path.join(import.meta.dirname, '../../../../../resources/apps/follow-ups');

/** Maps the paths in a package to the contents of the files. */
export type PackageFiles = Record<string, string | Buffer>;

/** Returns the files of an application that the product offers, under another id if one is given. */
export async function readSamplePackage(id = sampleId): Promise<PackageFiles> {
  const entries = await readdir(sampleDirectory, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  return Object.fromEntries(
    await Promise.all(
      files.map(async ({ parentPath, name }) => {
        const file = path.join(parentPath, name);
        const packagePath = path.relative(sampleDirectory, file).replaceAll(path.sep, '/');
        const content = await readFile(file);
        const hasId = name === 'manifest.json' || name === 'tool-catalog.json';
        return [packagePath, hasId ? String(content).replaceAll(sampleId, id) : content] as const;
      }),
    ),
  );
}

/** An entry with its name and, if it is no plain file, its Unix mode. */
export interface HostileEntry {
  name: string;
  content?: string;
  mode?: number;
}

/** Returns an archive with the given entries, also with names that no honest tool writes. */
export async function buildArchive(entries: readonly HostileEntry[]): Promise<Buffer> {
  const zip = new ZipFile();
  // The placeholders have the length of the real names, which replace them in the finished archive.
  const placeholders = entries.map(({ name }, index) =>
    `${index}`.padEnd(Buffer.byteLength(name), '~'),
  );
  for (const [index, { content = '', mode = 0o100644 }] of entries.entries()) {
    zip.addBuffer(Buffer.from(content), placeholders[index]!, { mode, compress: false });
  }
  zip.end();
  const archive = await buffer(zip.outputStream);
  for (const [index, { name }] of entries.entries())
    replaceAll(archive, placeholders[index]!, name);
  return archive;
}

function replaceAll(archive: Buffer, from: string, to: string): void {
  for (let at = archive.indexOf(from); at >= 0; at = archive.indexOf(from, at + 1)) {
    archive.write(to, at);
  }
}

/** Writes a package to a temporary file and returns its path. */
export async function writePackage(files: PackageFiles | Buffer): Promise<string> {
  const file = path.join(temporaryDirectory(), 'app.nkapp');
  await writeFile(file, Buffer.isBuffer(files) ? files : await packFiles(files));
  return file;
}

/** Returns the archive with the signature in its comment. */
export function signPackage(archive: Buffer, kid: string, privateKey: KeyObject): Buffer {
  const digest = createHash('sha256').update(archive).digest();
  const signature = sign('sha256', digest, { key: privateKey, dsaEncoding: 'ieee-p1363' });
  return withComment(archive, formatSignatureComment(kid, signature));
}

export function withComment(archive: Buffer, comment: string): Buffer {
  const signed = Buffer.concat([archive, Buffer.from(comment)]);
  signed.writeUInt16LE(comment.length, archive.length - 2);
  return signed;
}

export function packFiles(files: PackageFiles): Promise<Buffer> {
  const zip = new ZipFile();
  for (const [name, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), name);
  zip.end();
  return buffer(zip.outputStream);
}
