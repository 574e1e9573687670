import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PluginCatalogChange } from '../../plugins/catalog-events.ts';
import { lstatIfExists } from '../runtime-paths.ts';

interface Deps {
  subscribe: (listener: (change: PluginCatalogChange) => Promise<void>) => Dispose;
  resolveCacheRoot: () => string;
  invalidatePruneState: (cacheRoot: string) => void;
  /** Runs in the background, so that whoever changes the plugins does not wait for it. */
  onCatalogChange: (cacheRoot: string) => Promise<void>;
  log: CategoryLogger;
}

/** After these, the cache holds copies that nobody needs any more. */
const evictionReasons = [
  'plugin-installed',
  'plugin-updated',
  'plugin-disabled',
  'plugin-uninstalled',
];

/** Keeps the copies of plugins in step with the installed plugins. */
export function followCatalogForArtifacts(deps: Deps): Dispose {
  const { resolveCacheRoot, invalidatePruneState, onCatalogChange, log } = deps;
  return deps.subscribe(async ({ reason }) => {
    const cacheRoot = resolveCacheRoot();
    const isEviction = evictionReasons.includes(reason);
    if (isEviction && (await lstatIfExists(cacheRoot))) invalidatePruneState(cacheRoot);
    onCatalogChange(cacheRoot).catch((error: unknown) => {
      log.warn('OpenCode plugin artifact catalog subscriber failed unexpectedly', {
        reason,
        errorName: error instanceof Error ? error.name : 'UnknownError',
      });
    });
  });
}
