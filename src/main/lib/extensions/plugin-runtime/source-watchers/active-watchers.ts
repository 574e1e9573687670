import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { PluginRuntimeSourceWatchers } from './source-watchers.ts';

let watchers: PluginRuntimeSourceWatchers | undefined;

export function getPluginRuntimeSourceWatchers(): PluginRuntimeSourceWatchers {
  watchers ??= new PluginRuntimeSourceWatchers({ log: createCategoryLogger('PluginRuntime') });
  return watchers;
}

/** Runs a write into a directory of skills or plugins. */
export function withPluginRuntimeSourceWrite<Result>(
  directory: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  return getPluginRuntimeSourceWatchers().withPluginRuntimeSourceWrite(directory, operation);
}
