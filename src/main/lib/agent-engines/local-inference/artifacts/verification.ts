import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isSameFile } from '#main/lib/system/open-examined.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import { assertNotAborted, refuse } from './failures.ts';
import { modelArtifactFiles } from './model-manifest.ts';
import type { ArtifactManifest, ExecutableFormat, LocalArchitecture } from './types.ts';
import { checkedPath } from './windows-paths.ts';

const chunkBytes = 1024 * 1024;
const machines = new Map<number, LocalArchitecture>([
  [0x8664, 'x64'],
  [0xaa64, 'arm64'],
]);

export const ownerMarker = {
  name: '.nuvikwork-local-inference',
  text: 'This folder belongs to the local model of NuvikWork. It is deleted with the model.\n',
};

export interface ExpectedFile {
  sizeBytes: number;
  sha256: string;
}

/**
 * Returns whether the file is exactly the expected one and no link leads to it. A file that is missing, different or
 * replaced while it is read gives false.
 */
export async function verifyArtifactFile(
  file: string,
  expected: ExpectedFile,
  signal?: AbortSignal,
): Promise<boolean> {
  return inspectPlainFile(file, expected.sizeBytes, signal, async (handle) => {
    return (await sha256OfHandle(handle, signal)) === expected.sha256.trim().toLowerCase();
  });
}

/** Returns whether every directory on the way is a real one. With `create`, missing ones are created. */
export async function isPlainDirectoryChain(
  directory: string,
  signal?: AbortSignal,
  create = false,
): Promise<boolean> {
  const resolved = path.resolve(directory);
  const { root } = path.parse(resolved);
  let current = root;
  for (const segment of ['', ...path.relative(root, resolved).split(path.sep).filter(Boolean)]) {
    assertNotAborted(signal);
    current = path.join(current, segment);
    let found = await lstatIfPresent(current);
    if (!found && create) {
      await mkdir(current).catch((error: unknown) => {
        if (errorCode(error) !== 'EEXIST') throw error;
      });
      found = await lstatIfPresent(current);
    }
    if (!found?.isDirectory()) return false;
  }
  return true;
}

/** Returns whether the installer owns the directory. */
export async function hasExactMarkerFile(
  directory: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const expected = Buffer.from(ownerMarker.text);
  const file = path.join(directory, ownerMarker.name);
  return inspectPlainFile(file, expected.length, signal, async (handle) =>
    expected.equals(await handle.readFile()),
  );
}

/** Throws unless the installed file is the expected one. */
export async function assertRuntimeFile(
  file: {
    root: string;
    relativePath: string;
    sha256: string;
    sizeBytes?: number | undefined;
    executableFormat?: ExecutableFormat | undefined;
    label: string;
  },
  signal?: AbortSignal,
): Promise<void> {
  const { root, relativePath, sizeBytes, executableFormat, label } = file;
  const target = joinInside(root, relativePath);
  const found = await lstatIfPresent(target);
  if (!found?.isFile()) throw refuse(`${label} is missing or is not a regular file: ${target}`);
  if (sizeBytes !== undefined && Number(found.size) !== sizeBytes) {
    throw refuse(`${label} size mismatch for ${target}: expected ${sizeBytes}, got ${found.size}`);
  }
  if (!isPathInside(await realpath(root), await realpath(target))) {
    throw refuse(`${label} leads out of its folder: ${target}`);
  }
  const expected = file.sha256.trim().toLowerCase();
  const actual = await readFileWith(target, (handle) => sha256OfHandle(handle, signal));
  if (actual !== expected) {
    throw refuse(`${label} SHA-256 mismatch for ${target}: expected ${expected}, got ${actual}`);
  }
  if (!executableFormat) return;
  const machine = await readPeMachine(target, signal);
  if (machine === executableFormat.machine) return;
  throw refuse(
    `${label} is not a Windows program for ${executableFormat.machine}: ${target} (${machine ?? 'unknown'})`,
  );
}

/** Throws unless the directory holds exactly the files of the model. */
export async function assertModelLayout(
  manifest: ArtifactManifest,
  modelDirectory: string,
  signal?: AbortSignal,
): Promise<void> {
  const files = modelArtifactFiles(manifest).map((file) => ({
    ...file,
    relativePath: file.relativePath ?? file.fileName,
  }));
  const missing = new Set(files.map((file) => checkedPath(file.relativePath)));
  const visit = async (directory: string, prefix: string): Promise<void> => {
    if (!(await lstatIfPresent(directory))?.isDirectory()) {
      throw refuse('Model directory must be a regular directory');
    }
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      assertNotAborted(signal);
      const relative = prefix + entry.name;
      if (entry.isDirectory()) await visit(path.join(directory, entry.name), `${relative}/`);
      else if (!entry.isFile() || !missing.delete(relative.toLowerCase())) {
        throw refuse(`Unexpected model artifact: ${relative}`);
      }
    }
  };
  await visit(modelDirectory, '');
  if (missing.size > 0) throw refuse('Model artifact set is incomplete');
  for (const file of files) {
    await assertRuntimeFile({ ...file, root: modelDirectory, label: 'Model artifact' }, signal);
  }
}

/** Returns the processor that a Windows program or library is made for. Returns null for any other file. */
export async function readPeMachine(
  file: string,
  signal?: AbortSignal,
): Promise<LocalArchitecture | null> {
  assertNotAborted(signal);
  return readFileWith(file, async (handle) => {
    const read = async (position: number, length: number): Promise<Buffer | undefined> => {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position);
      assertNotAborted(signal);
      return bytesRead === length ? buffer : undefined;
    };
    const start = await read(0, 64);
    if (start?.toString('latin1', 0, 2) !== 'MZ') return null;
    const header = await read(start.readUInt32LE(60), 6);
    if (header?.toString('latin1', 0, 4) !== 'PE\0\0') return null;
    return machines.get(header.readUInt16LE(4)) ?? null;
  });
}

/** Returns the absolute path of a path that is written with "/". Throws if it leaves the root. */
export function joinInside(root: string, relative: string): string {
  const target = path.resolve(root, relative);
  if (target !== path.resolve(root) && isPathInside(root, target)) return target;
  throw refuse(`Path leads out of its folder: ${relative}`);
}

export async function lstatIfPresent(file: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(file, { bigint: true });
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

/** Calls `test` with the open file, and returns false if its name means another file before or afterwards. */
async function inspectPlainFile(
  file: string,
  size: number,
  signal: AbortSignal | undefined,
  test: (handle: FileHandle) => Promise<boolean>,
): Promise<boolean> {
  assertNotAborted(signal);
  const isChainPlain = (): Promise<boolean> => isPlainDirectoryChain(path.dirname(file), signal);
  if (!(await isChainPlain())) return false;
  const named = await lstatIfPresent(file);
  if (!named?.isFile() || named.size !== BigInt(size)) return false;
  try {
    return await readFileWith(file, async (handle) => {
      const isUnchanged = async (): Promise<boolean> => {
        const current = await lstatIfPresent(file);
        const isSame = current?.isFile() && isSameFile(current, named);
        return Boolean(isSame) && isSameFile(await handle.stat({ bigint: true }), named);
      };
      return (
        (await isUnchanged()) && (await test(handle)) && (await isUnchanged()) && isChainPlain()
      );
    });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

async function readFileWith<Result>(
  file: string,
  work: (handle: FileHandle) => Promise<Result>,
): Promise<Result> {
  const handle = await open(file, 'r');
  try {
    return await work(handle);
  } finally {
    await handle.close();
  }
}

async function sha256OfHandle(handle: FileHandle, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(chunkBytes);
  for (let position = 0; ;) {
    assertNotAborted(signal);
    const { bytesRead } = await handle.read(buffer, 0, chunkBytes, position);
    if (bytesRead === 0) return hash.digest('hex');
    hash.update(buffer.subarray(0, bytesRead));
    position += bytesRead;
  }
}
