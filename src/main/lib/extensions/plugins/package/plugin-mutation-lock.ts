import path from 'node:path';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';

const locks = new KeyedMutex();

/** Runs one change of a plugin's folder at a time. */
export function withPluginMutationLock<Result>(
  pluginRoot: string,
  work: () => Promise<Result>,
): Promise<Result> {
  return locks.run(path.resolve(pluginRoot), work);
}
