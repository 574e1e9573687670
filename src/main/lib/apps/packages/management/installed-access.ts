import { readFile } from 'node:fs/promises';
import { type AppAccess, describeAppAccess, listToolPageServers } from '#shared/apps/access.ts';
import { parseJson } from '#shared/json.ts';
import { resolveTrustedBundle } from '../package-files.ts';
import type { InstallationRecord } from '../store/installation-record.ts';

/** Returns what an installed application may do. Leaves out the servers of a Tool Catalog that cannot be read. */
export async function describeInstalledAccess({
  packageRoot,
  manifest,
}: Pick<InstallationRecord, 'packageRoot' | 'manifest'>): Promise<AppAccess[]> {
  const { toolCatalog } = manifest.runtime;
  // The screen that repairs or removes the application needs the rest of the list.
  const catalog =
    toolCatalog === undefined
      ? undefined
      : await resolveTrustedBundle(packageRoot, toolCatalog, 'runtime.toolCatalog')
          .then((file) => readFile(file, 'utf8'))
          .then(parseJson, () => undefined);
  return describeAppAccess(manifest, listToolPageServers(catalog));
}
