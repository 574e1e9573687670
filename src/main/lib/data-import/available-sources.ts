import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  type MigrationRuntimeStrategy,
  resolveMigrationRuntimeStrategy,
} from './runtime-strategies.ts';

export interface AvailableSource {
  id: string;
  strategy: MigrationRuntimeStrategy;
}

/** Lists the products that are on this computer and that users may know of. */
export async function findAvailableSources(): Promise<AvailableSource[]> {
  const { dataImport, plugins } = AppProfile;
  const offered = plugins
    .of('migration-source')
    .map((source) => ({ id: source.id, strategy: resolveMigrationRuntimeStrategy(source) }))
    .filter(
      ({ id, strategy }) =>
        dataImport.isSourceForceEnabled(id) ||
        (dataImport.isSourceVisible(id) && strategy.isVisible()),
    );
  const found = await Promise.all(offered.map(({ strategy }) => strategy.tasks.isInstalled()));
  return offered.filter((_source, index) => found[index]);
}
