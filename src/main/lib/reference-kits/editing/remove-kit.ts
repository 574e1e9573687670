import path from 'node:path';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { inspectContainedDirectory } from '#main/lib/system/contained-files.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { referenceKitNameSchema } from '#shared/reference-kits/records.ts';
import { ReferenceKitDataError } from '../errors.ts';
import type { ReferenceKitRepository } from '../types.ts';

/** Deletes a kit with its files. One that is gone already counts as deleted. */
export async function removeKit(
  repository: Pick<ReferenceKitRepository, 'withPublication'>,
  name: string,
): Promise<void> {
  if (!referenceKitNameSchema.safeParse(name).success) {
    throw new ReferenceKitDataError('invalidInput');
  }
  await repository.withPublication(async (root, allocate) => {
    try {
      const directory = await inspectContainedDirectory(root, name);
      // The staging folder is removed afterwards, so a kill leaves the whole kit or none of it in the list.
      await renameWithRetry(directory, path.join(await allocate(), 'removed'));
      await syncDirectory(root);
    } catch (error) {
      if (!hasErrorCode(error, 'not_found')) throw error;
    }
  });
}
