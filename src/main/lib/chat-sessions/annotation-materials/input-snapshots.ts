import { createHash } from 'node:crypto';
import { lstat, mkdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  openWorkspaceArtifact,
  WorkspaceArtifactError,
} from '#main/lib/files/attachments/workspace-artifact.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import type { AnnotationInput } from '#shared/messages/annotations/input.ts';

export const INPUT_DIRECTORIES = { image: '.dovri-input-images', file: '.dovri-input-files' };

/** Names one version of a workspace file. The version is the SHA-256 of its content. */
type FileVersion = Pick<
  AnnotationInput['materials'][number],
  'filePath' | 'workspaceRoot' | 'relativePath' | 'fileVersion' | 'sizeBytes'
>;

interface SnapshotRequest {
  /** Throws once the turn has been stopped or the identity has changed. */
  assertActive: () => void;
  workspaceRoot: string;
  directory: string;
}

/** Creates an input directory. `check` throws if it has been replaced, linked or moved since. */
export async function snapshotDirectory({
  assertActive,
  workspaceRoot,
  directory: name,
}: SnapshotRequest) {
  assertActive();
  if (!path.isAbsolute(workspaceRoot) || !Object.values(INPUT_DIRECTORIES).includes(name)) {
    throw new Error('Input snapshot scope is unavailable');
  }
  const root = await realpath(workspaceRoot);
  if (!(await stat(root)).isDirectory()) throw new Error('Input snapshot workspace is unavailable');
  const directory = path.join(root, name);
  await mkdir(directory, { mode: 0o700 }).catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  const isUnchanged = async (): Promise<boolean> =>
    (await lstat(directory)).isDirectory() &&
    (await realpath(workspaceRoot)) === root &&
    (await realpath(directory)) === directory;
  const check = async (): Promise<void> => {
    assertActive();
    if (!(await isUnchanged().catch(() => false))) {
      throw new Error('Input snapshot directory changed');
    }
    assertActive();
  };
  await check();
  return { root, directory, check };
}

/** Returns the file's bytes. Throws if it lies outside its workspace or is no longer this version. */
export async function readFileVersion(file: FileVersion): Promise<Buffer> {
  const { workspaceRoot, relativePath, fileVersion, sizeBytes } = file;
  const changed = (cause?: unknown) =>
    new Error(`The annotated file has changed: ${relativePath}`, { cause });
  const request = {
    workspaceRoot,
    relativePath,
    expectedFileVersion: fileVersion,
    maxBytes: sizeBytes,
  };
  const bytes = await openWorkspaceArtifact(request).catch((error: unknown) => {
    const isOtherVersion =
      error instanceof WorkspaceArtifactError &&
      (error.kind === 'changed' || error.reason === 'too-large');
    throw isOtherVersion ? changed(error) : error;
  });
  // The agent is told `filePath`, so that must be the file whose content is checked here.
  const isSame =
    (await realpath(file.filePath)) === (await realpath(path.join(workspaceRoot, relativePath)));
  if (!isSame || bytes.length !== sizeBytes) throw changed();
  return bytes;
}

/** Copies one version of a file into an input directory, under a name that its content determines. */
export async function freezeWorkspaceInputResource(
  source: FileVersion,
  request: SnapshotRequest,
): Promise<FileVersion> {
  const extension = /\.([a-z0-9]{1,16})$/.exec(source.filePath.toLowerCase())?.[1] ?? 'bin';
  return saveWorkspaceInputResource(await readFileVersion(source), extension, request);
}

async function saveWorkspaceInputResource(
  bytes: Buffer,
  extension: string,
  request: SnapshotRequest,
): Promise<FileVersion> {
  const { root, directory, check } = await snapshotDirectory(request);
  const fileVersion = versionOf(bytes);
  const name = `${fileVersion}.${extension}`;
  const filePath = path.join(directory, name);
  await writeFileAtomic(filePath, bytes, { mode: 0o600 });
  await check();
  const relativePath = `${request.directory}/${name}`;
  return { filePath, workspaceRoot: root, relativePath, fileVersion, sizeBytes: bytes.length };
}

function versionOf(bytes: Buffer): string {
  return createHash('sha256').update(bytes).digest('hex');
}
