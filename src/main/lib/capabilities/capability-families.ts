import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CapabilityContext, CapabilityProvider } from './capability.ts';

type LoadFamily = () => Promise<CapabilityProvider>;

const families = new Set<LoadFamily>();
const added = new Emitter<LoadFamily>();

/**
 * Lets agents read and change what a feature owns. The code loads with an agent's first request. After the disposal,
 * only an identity that signs in later goes without it.
 */
export function registerCapabilityFamily(load: LoadFamily): Dispose {
  families.add(load);
  added.emit(load);
  return () => void families.delete(load);
}

/** Adds all registered families, and later those that features register afterwards. */
export async function addCapabilityFamilies(
  context: CapabilityContext,
  log: CategoryLogger,
): Promise<Dispose> {
  const add = async (load: LoadFamily): Promise<void> => {
    try {
      (await load()).register(context);
    } catch (error) {
      log.error('Failed to add a family of capabilities', { error: errorMessage(error) });
    }
  };
  const stop = added.on((load) => void add(load));
  await Promise.all(Array.from(families, add));
  return stop;
}
