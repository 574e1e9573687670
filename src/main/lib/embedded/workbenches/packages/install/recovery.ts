import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { captureVadavorInstallOwner } from '../install-owner.ts';
import { readExtractedVadavorManifest } from '../manifest.ts';
import { getExternalRovodizeDir, stagingRootOf } from '../paths.ts';
import { restorePrevious, stagePackage } from './package-swap.ts';

const log = createCategoryLogger('WorkbenchInstall');
const recoveries = new Map<string, Promise<void>>();

/**
 * Finishes what an earlier run of the application left unfinished in the install root of the current identity. Later calls
 * share the first one, because what is staged by then belongs to a running operation.
 */
export async function ensureIdentityVadavorReady(): Promise<void> {
  const owner = captureVadavorInstallOwner();
  const root = getExternalRovodizeDir();
  let recovery = recoveries.get(root);
  if (!recovery) {
    const { scope } = owner;
    const data = scope && pathManager.getIdentityWorkbenchRoots(scope.identityKey).userDataPath;
    recovery = recoverInterruptedSwaps(root, data, log);
    recoveries.set(root, recovery);
    recovery.catch(() => recoveries.delete(root));
  }
  await recovery;
  owner.assertCurrent();
}

/**
 * Brings a package back whose update was cut off before the new version was in place, and deletes what is left over. A
 * package whose removal was cut off also loses what it has stored below `dataRoot`.
 */
export async function recoverInterruptedSwaps(
  installRoot: string,
  dataRoot: string | null,
  logger: Pick<CategoryLogger, 'info' | 'warn'>,
): Promise<void> {
  const stagingRoot = stagingRootOf(installRoot);
  for (const name of await readdir(stagingRoot).catch(() => [])) {
    const staged = stagePackage(installRoot, path.join(installRoot, name));
    if (await restorePrevious(staged)) {
      logger.info('Restored a workbench package after an interrupted update', { name });
    } else if (
      dataRoot !== null &&
      !(await pathExists(staged.target)) &&
      (await pathExists(staged.removed))
    ) {
      await deleteData(staged.removed, dataRoot, logger);
    }
    await rm(staged.directory, { recursive: true, force: true, maxRetries: 3 });
  }
}

async function deleteData(
  directory: string,
  dataRoot: string,
  logger: Pick<CategoryLogger, 'warn'>,
): Promise<void> {
  try {
    const { id } = await readExtractedVadavorManifest(directory, 'VADAVOR_ZIP_INVALID', logger);
    await rm(path.join(dataRoot, id), { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    const fields = { error: errorMessage(error) };
    logger.warn('Failed to clear the data of a removed workbench package', fields);
  }
}
