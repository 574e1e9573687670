import { AppProfile } from '#shared/profile/app-profile.ts';
import { type Synchronous, SynchronousOverride } from '../../db/synchronous-override.ts';

const selected = new SynchronousOverride<string>();

/** Returns the namespace that repository functions work in: by default that of the active app mode. */
export function getCurrentSessionNamespace(): string {
  return selected.value ?? AppProfile.sessionNamespace;
}

/**
 * Runs synchronous repository calls in the given namespace, for example for a scheduled task of an app mode
 * that is not active.
 */
export function withSessionNamespace<Result>(
  namespace: string,
  work: () => Synchronous<Result>,
): Result {
  return selected.run(namespace, work);
}
