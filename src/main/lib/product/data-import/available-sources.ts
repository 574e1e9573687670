import { AppProfile } from '#shared/profile/app-profile.ts';
import type { MigrationSource } from '#shared/profile/plugin-kinds/migration-source.ts';
import {
  type MigrationRuntimeStrategy,
  resolveMigrationRuntimeStrategy,
} from './runtime-strategies.ts';

export interface AvailableSource {
  entry: MigrationSource;
  strategy: MigrationRuntimeStrategy;
}

/** Lists the products that are on this computer and that users may know of. */
export async function findAvailableSources(): Promise<AvailableSource[]> {
  const { dataImport, plugins } = AppProfile;
  const offered = plugins
    .of('migration-source')
    .map((entry) => ({ entry, strategy: resolveMigrationRuntimeStrategy(entry) }))
    .filter(
      ({ entry: { id }, strategy }) =>
        dataImport.isSourceForceEnabled(id) ||
        (dataImport.isSourceVisible(id) && strategy.isVisible()),
    );
  const found = await Promise.all(
    offered.map(({ entry, strategy }) => strategy.tasks.isInstalled(entry)),
  );
  return offered.filter((_source, index) => found[index]);
}
