import path from 'node:path';
import { isSensitiveSecurityTarget } from '#main/lib/security/records/security-targets.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { errorMessage } from '#shared/errors.ts';
import type {
  ImportedWorkspace,
  WorkspaceManifest,
  WorkspaceManifestFile,
} from '../workflow/types.ts';
import {
  createTaskWorkspaceManifestFile,
  createTaskWorkspaceManifestFromFiles,
  createWorkspaceManifest,
  WorkspaceSizeLimitError,
} from '../workflow/workspace-manifest.ts';
import { isInsideDirectory, resolvePhysicalDirectory } from './files.ts';

/** A file that the agent has handed over in a session. */
export interface PresentedArtifact {
  /** The name of the session, for issues. */
  session: string;
  fileName: string;
  sourcePath: string;
  /** Its place in the imported workspace. */
  relativePath: string;
  /** True if it lies outside the session's folder. */
  external: boolean;
}

/** Copying more than this would surprise users and fill their disks. */
export const maxCopiedWorkspaceBytes = 10 * 1024 ** 3;

/** Finds the place of a file that was handed over in a session of the folder `cwd`. */
export function toPresentedArtifact(
  session: string,
  cwd: string | null,
  sourcePath: string,
  fileName = path.basename(sourcePath),
): PresentedArtifact {
  const external = cwd === null || !isInsideDirectory(cwd, sourcePath);
  const relativePath = external ? path.basename(sourcePath) : path.relative(cwd, sourcePath);
  return { session, fileName, sourcePath, relativePath, external };
}

type Placement = ImportedWorkspace['placement'];

interface PlacementOptions {
  /** Returns whether the other program has created the folder for its tasks. It gets a path without links. */
  isManaged: (directory: string) => boolean;
  /** A larger workspace is not copied. */
  maxWorkspaceBytes: number;
  /** True for another account, in whose workspaces no agent of this one may work. */
  isOtherAccount?: boolean;
  signal: AbortSignal;
  addIssue: (issue: ImportItemIssue) => void;
}

/**
 * Decides where the tasks of a folder go on. The files of the other program's workspaces are copied, unless there are too
 * many. A folder of the user's own stays in use, and one that is gone is replaced by a new one.
 */
export async function resolveWorkspacePlacement(
  cwd: string | null,
  artifacts: readonly PresentedArtifact[],
  options: PlacementOptions,
): Promise<Placement> {
  const { isManaged, maxWorkspaceBytes, signal, addIssue } = options;
  const placement: Placement = { kind: 'managed' };
  const directory = cwd === null ? undefined : await resolvePhysicalDirectory(cwd);
  if (cwd !== null && directory === undefined) {
    addIssue({ code: 'WORKSPACE_MISSING', item: cwd });
  }
  if (cwd !== null && directory !== undefined) {
    if (!isManaged(directory)) return { kind: 'external', path: cwd };
    try {
      const limits = { maxBytes: maxWorkspaceBytes, signal };
      placement.manifest = await createWorkspaceManifest(directory, limits);
      placement.sourcePath = cwd;
    } catch (error) {
      signal.throwIfAborted();
      if (!(error instanceof WorkspaceSizeLimitError)) {
        addIssue({ code: 'WORKSPACE_UNREADABLE', item: cwd, reason: errorMessage(error) });
      } else if (options.isOtherAccount) {
        addIssue({ code: 'WORKSPACE_LEFT_BEHIND', item: cwd });
      } else {
        addIssue({ code: 'WORKSPACE_TOO_LARGE', item: cwd });
        return { kind: 'external', path: cwd };
      }
    }
  }
  const manifest = await appendExternalArtifacts(placement.manifest, artifacts, options);
  return { ...placement, ...(manifest && { manifest }) };
}

/** Adds files that lie outside the workspace but were handed over in its sessions. */
async function appendExternalArtifacts(
  manifest: WorkspaceManifest | undefined,
  artifacts: readonly PresentedArtifact[],
  { maxWorkspaceBytes, addIssue }: PlacementOptions,
): Promise<WorkspaceManifest | undefined> {
  const outside = artifacts.filter(({ external }) => external);
  if (outside.length === 0) return manifest;
  const files = [...(manifest?.files ?? [])];
  const taken = new Map(files.map((file) => [file.relativePath, file.sourcePath]));
  let totalBytes = manifest?.totalBytes ?? 0;
  for (const artifact of outside) {
    const { sourcePath, session, fileName } = artifact;
    const relativePath = resolveFallbackRelativePath(artifact, taken);
    artifact.relativePath = relativePath;
    if (taken.has(relativePath)) continue;
    const file = await describeOutsideFile(sourcePath, relativePath);
    if (!file || totalBytes + file.size > maxWorkspaceBytes) {
      const code = file ? 'WORKSPACE_FILE_SKIPPED' : 'ARTIFACT_MISSING';
      addIssue({ code, item: session, file: fileName });
      continue;
    }
    totalBytes += file.size;
    files.push(file);
    taken.set(relativePath, sourcePath);
  }
  const { skippedFiles = 0 } = manifest ?? {};
  return { ...createTaskWorkspaceManifestFromFiles(files), skippedFiles };
}

async function describeOutsideFile(
  sourcePath: string,
  relativePath: string,
): Promise<WorkspaceManifestFile | undefined> {
  const folder = await resolvePhysicalDirectory(path.dirname(sourcePath));
  if (folder === undefined) return undefined;
  const file = path.join(folder, path.basename(sourcePath));
  // Whatever the other program has listed, keys and passwords are no results of a task.
  if (isSensitiveSecurityTarget(file)) return undefined;
  return createTaskWorkspaceManifestFile(file, relativePath);
}

/** Keeps the artifact's place unless another file has it. */
function resolveFallbackRelativePath(
  { relativePath, sourcePath }: Pick<PresentedArtifact, 'relativePath' | 'sourcePath'>,
  pathsByRelative: ReadonlyMap<string, string>,
): string {
  const holder = pathsByRelative.get(relativePath);
  if (holder === undefined || holder === sourcePath) return relativePath;
  const name = `${sha256Hex(sourcePath).slice(0, 10)}-${path.basename(relativePath)}`;
  return path.join(path.dirname(relativePath), name);
}

/**
 * Returns a function that gives the paths under which a session shows its files: relative ones in a copied workspace, and
 * else absolute ones.
 */
export function createArtifactResolver(
  placement: Placement,
  addIssue: PlacementOptions['addIssue'],
) {
  const copied =
    placement.kind === 'managed' &&
    new Set(placement.manifest?.files.map(({ relativePath }) => relativePath));
  return async (artifacts: readonly PresentedArtifact[]): Promise<string[]> => {
    const paths = new Set<string>();
    for (const { session, fileName, sourcePath, relativePath, external } of artifacts) {
      const file = { item: session, file: fileName };
      if (copied) {
        if (copied.has(relativePath)) paths.add(relativePath);
        // Another file that could not be copied has been reported before.
        else if (!external) addIssue({ code: 'ARTIFACT_MISSING', ...file });
      } else if (external) addIssue({ code: 'ARTIFACT_OUTSIDE_WORKSPACE', ...file });
      else if (await pathExists(sourcePath)) paths.add(sourcePath);
      else addIssue({ code: 'ARTIFACT_MISSING', ...file });
    }
    return [...paths];
  };
}
