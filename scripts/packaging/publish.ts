import { spawnSync } from 'node:child_process';
import { createHash, type KeyObject, sign } from 'node:crypto';
import {
  copyFileSync,
  createReadStream,
  createWriteStream,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { brotliCompressSync, constants, createBrotliCompress } from 'node:zlib';
import { compareVersions } from '#main/lib/updates/install/updater/delta.ts';
import {
  type OpenedPackage,
  openPackage,
  pieceBytes,
  readFullContents,
  readPieces,
} from '#main/lib/updates/install/updater/package-file.ts';
import { INSTALL_RECORD_NAME } from '#main/lib/updates/install/version-directory.ts';
import { replaceFileFlushed } from '#main/lib/updates/state/flushed-files.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import { compareUpgradeVersions } from '#shared/profile/release-version.ts';
import {
  type Release,
  RELEASE_DOCUMENT_NAME,
  releaseDirectory,
  type VersionFile,
  type VersionManifest,
} from '#shared/updates/release.ts';

export interface Signer {
  privateKey: KeyObject;
  publicKey: string;
}

type ReleasePackage = Release['packages'][number];

/** So many earlier releases get a delta to the new one. */
const maxDeltas = 5;
const fullPackage = /^(.+)\.full$/;

/** Lists the files of a version directory, signs the list and stores it there as the install record. */
export function signVersion(
  directory: string,
  target: Omit<VersionManifest, 'files'>,
  { privateKey }: Signer,
): { manifest: VersionManifest; record: string } {
  const files = readdirSync(directory, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry): VersionFile => {
      const file = path.join(entry.parentPath, entry.name);
      const name = path.relative(directory, file).replaceAll(path.sep, '/');
      const { size, mode } = statSync(file);
      const isExecutable = (mode & 0o100) !== 0;
      return {
        path: name,
        size,
        sha256: digest(file, size),
        ...(isExecutable && { isExecutable }),
      };
    })
    .filter(({ path: name }) => name !== INSTALL_RECORD_NAME)
    .toSorted((a, b) => (a.path < b.path ? -1 : 1));
  const manifest = { ...target, files };
  const record = signDocument(JSON.stringify(manifest), privateKey);
  writeFileSync(path.join(directory, INSTALL_RECORD_NAME), record);
  return { manifest, record };
}

/**
 * Writes the packages of an installed version and the release document into the folder of an update source. The
 * document comes last, so that it never names a package that is not there.
 */
export async function publishRelease(
  source: string,
  directory: string,
  { manifest, record }: { manifest: VersionManifest; record: string },
  signer: Signer,
  {
    installer,
    quality = 6,
    ...details
  }: Pick<Release, 'notes' | 'isMandatory' | 'silenceDays' | 'isRollback'> & {
    /** The file of a complete installer. */
    installer?: string;
    /** How much time goes into a smaller full package: 0 to 11. */
    quality?: number;
  } = {},
): Promise<Release> {
  const { files, ...target } = manifest;
  const folder = path.join(
    source,
    releaseDirectory(target.releaseLine, target.platform, target.arch),
  );
  mkdirSync(folder, { recursive: true });
  const full = path.join(folder, `${target.version}.full`);
  const contents = Readable.from(
    (function* () {
      for (const file of files) yield readFileSync(path.join(directory, file.path));
    })(),
  );
  const size = files.reduce((sum, file) => sum + file.size, 0);
  const compress = createBrotliCompress({
    chunkSize: pieceBytes,
    params: {
      [constants.BROTLI_PARAM_QUALITY]: quality,
      [constants.BROTLI_PARAM_LGWIN]: constants.BROTLI_MAX_WINDOW_BITS,
      [constants.BROTLI_PARAM_SIZE_HINT]: size,
    },
  });
  // Later releases read it again, so an interruption must not leave a part of it under its name.
  const head = createPackageHead(record);
  writeFileSync(`${full}.part`, head);
  await pipeline(contents, compress, createWriteStream(`${full}.part`, { flags: 'a' }));
  renameSync(`${full}.part`, full);
  const packages = [await describe(full, { kind: 'full' })];
  const earlier = readdirSync(folder)
    .map((name) => fullPackage.exec(name)?.[1])
    .filter(
      (version) => version !== undefined && compareUpgradeVersions(version, target.version) < 0,
    )
    .toSorted((a, b) => compareUpgradeVersions(b!, a!))
    .slice(0, maxDeltas);
  for (const fromVersion of earlier as string[]) {
    const file = path.join(folder, `${fromVersion}-to-${target.version}.delta`);
    const base = path.join(folder, `${fromVersion}.full`);
    try {
      await writeDelta(file, base, { directory, manifest, head }, signer);
    } catch (error) {
      // It may be damaged, or signed with a key that was lost. Its copies load the full package.
      console.warn(`No small update from ${fromVersion}: ${errorMessage(error)}`);
      continue;
    }
    const delta = await describe(file, { kind: 'delta', fromVersion });
    // Such a delta would save nothing, and needs more memory.
    if (delta.size < packages[0]!.size / 2) packages.push(delta);
  }
  if (installer) {
    const file = path.join(folder, path.basename(installer));
    copyFileSync(installer, file);
    packages.push(await describe(file, { kind: 'installer' }));
  }
  const release: Release = {
    ...target,
    publishedAt: new Date().toISOString(),
    ...details,
    packages,
  };
  replaceFileFlushed(
    path.join(folder, RELEASE_DOCUMENT_NAME),
    signDocument(JSON.stringify(release), signer.privateKey),
  );
  return release;
}

async function writeDelta(
  target: string,
  basePackage: string,
  next: { directory: string; manifest: VersionManifest; head: Buffer },
  { publicKey }: Signer,
): Promise<void> {
  const base = await openPackage(basePackage, publicKey);
  const { dictionary, changed } = compareVersions(base.manifest, next.manifest);
  await withTemporaryDirectory('delta-', async (directory) => {
    const [oldFile, newFile, patch] = ['old', 'new', 'patch'].map((name) =>
      path.join(directory, name),
    ) as [string, string, string];
    const old = await readFiles(basePackage, base, dictionary);
    writeFileSync(oldFile, Buffer.concat(old));
    const read = ({ path: file }: VersionFile): Buffer =>
      readFileSync(path.join(next.directory, file));
    writeFileSync(newFile, Buffer.concat(changed.map(read)));
    const dictionaryOption = old.length > 0 ? [`--patch-from=${oldFile}`] : [];
    const args = ['-q', '-19', '--long=27', ...dictionaryOption, newFile, '-o', patch];
    const { status, stderr, error } = spawnSync('zstd', args, { encoding: 'utf8' });
    if (status !== 0)
      throw new Error(`zstd could not write the delta: ${error?.message ?? stderr}`);
    writeFileSync(target, Buffer.concat([next.head, readFileSync(patch)]));
  });
}

/** Returns the contents of some files of a full package, in its order and in pieces. */
async function readFiles(
  file: string,
  { manifest, start }: OpenedPackage,
  wanted: readonly VersionFile[],
): Promise<Buffer[]> {
  const isWanted = new Set(wanted);
  let end = 0;
  const ranges = manifest.files.flatMap((each) => {
    const range = { from: end, to: (end += each.size) };
    return isWanted.has(each) ? [range] : [];
  });
  const pieces: Buffer[] = [];
  let position = 0;
  for await (const chunk of readFullContents(file, start)) {
    const next = position + chunk.length;
    for (const { from, to } of ranges) {
      if (from >= next || to <= position) continue;
      pieces.push(chunk.subarray(Math.max(from - position, 0), to - position));
    }
    position = next;
  }
  return pieces;
}

async function describe(
  file: string,
  details: Pick<ReleasePackage, 'kind' | 'fromVersion'>,
): Promise<ReleasePackage> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(file, { highWaterMark: pieceBytes }))
    hash.update(chunk as Buffer);
  return {
    ...details,
    file: path.basename(file),
    size: statSync(file).size,
    sha512: hash.digest('hex'),
  };
}

/** Returns the text with its signature; see `signedDocumentSchema`. */
function signDocument(payload: string, privateKey: KeyObject): string {
  const signature = sign(null, Buffer.from(payload), privateKey).toString('base64');
  return JSON.stringify({ payload, signature });
}

/** Returns the manifest as a package starts with it; see `openPackage`. */
function createPackageHead(record: string): Buffer {
  const compressed = brotliCompressSync(record);
  return Buffer.concat([Buffer.from(`${compressed.length}\n`), compressed]);
}

function digest(file: string, size: number): string {
  const hash = createHash('sha256');
  for (const piece of readPieces(file, size)) hash.update(piece);
  return hash.digest('base64');
}
