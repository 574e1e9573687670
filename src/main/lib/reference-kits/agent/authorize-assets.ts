import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  authorizeExistingPath,
  isSensitivePath,
} from '#main/lib/data/workspaces/authorize-path.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { isSecretFile } from '#main/lib/files/access/secret-files.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { AuthorizedAsset } from '../editing/asset-sources.ts';
import { ReferenceKitCreateError } from '../editing/errors.ts';

const maxTotalBytes = 2 * 1024 ** 3;

interface Task {
  /** The folder in which the agent works. */
  workspace: string;
  /** The files that the user has chosen in the conversation. */
  selectedPaths: readonly string[];
  /** Returns the path on this computer for one in the virtual machine, where the agent may work. */
  toHostPath?: (file: string) => string;
  /** Throws for a file that no agent may read, although the user has selected it. */
  checkFile?: (file: string) => Promise<void>;
}

/**
 * Returns the files that a kit may copy, in the order of the paths. Throws `invalid_input` for a file that the user has not
 * selected and that is not in the task's folder either.
 */
export async function authorizeReferenceKitAssets(
  paths: readonly string[],
  task: Task,
): Promise<AuthorizedAsset[]> {
  const assets: AuthorizedAsset[] = [];
  let total = 0;
  for (const requested of paths) {
    const asset = await authorize(requested, task);
    total += asset.size;
    if (total > maxTotalBytes) {
      throw new ReferenceKitCreateError(
        'invalid_input',
        'The files are larger than 2 GB together.',
      );
    }
    assets.push(asset);
  }
  return assets;
}

async function authorize(
  requested: string,
  { workspace, selectedPaths, toHostPath = String, checkFile = refuseSecrets }: Task,
): Promise<AuthorizedAsset> {
  const file = path.resolve(workspace, toHostPath(requested));
  try {
    const target = await realpath(file);
    // In its folder, the agent can put a link in the place of a file that the user has chosen.
    const isChosen =
      selectedPaths.includes(target) ||
      (selectedPaths.includes(file) && !isPathInside(workspace, file));
    const absolute = isChosen ? target : await authorizeExistingPath(file, [workspace]);
    if (isSensitivePath(absolute)) throw new Error('The file holds credentials');
    await checkFile(absolute);
    const found = await stat(absolute, { bigint: true });
    if (!found.isFile()) throw new Error('Not a file');
    const { dev: device, ino: inode, size } = found;
    return { requested, absolute, device, inode, size: Number(size) };
  } catch (cause) {
    const message = `${JSON.stringify(requested)} cannot be used. Take files that the user has attached, or that are in the folder of the task.`;
    throw new ReferenceKitCreateError('invalid_input', message, cause);
  }
}

async function refuseSecrets(file: string): Promise<void> {
  if (await isSecretFile(file)) throw new Error('The file belongs to the application');
  assertIdentityFileAccess(file, 'local-artifact');
}
