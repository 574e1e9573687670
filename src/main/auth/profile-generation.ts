import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { canonicalJson } from '#shared/json.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';

interface GenerationRecord {
  runtimeGeneration: number;
  /** The runtime generation in which the authentication settings last changed. */
  generation: number;
  settings: string;
}

const log = createCategoryLogger('Auth');
const records = new WeakMap<object, GenerationRecord>();

/** Returns a generation that advances only when the profile's authentication settings change. */
export function getAuthRuntimeProfileGeneration(
  profile: Pick<AppProfileFacade, 'runtimeGeneration' | 'effective'>,
): number {
  const { runtimeGeneration } = profile;
  const last = records.get(profile);
  if (last?.runtimeGeneration === runtimeGeneration) return last.generation;
  const settings = canonicalJson(profile.effective?.auth ?? null);
  const generation = last?.settings === settings ? last.generation : runtimeGeneration;
  records.set(profile, { runtimeGeneration, generation, settings });
  if (last) {
    log.info('Runtime profile boundary updated', {
      profileGeneration: generation,
      runtimeProfileGeneration: runtimeGeneration,
      invalidated: generation !== last.generation,
    });
  }
  return generation;
}
