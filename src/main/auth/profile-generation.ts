import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { canonicalJson } from '#shared/json.ts';
import { AppProfile, type AppProfileFacade } from '#shared/profile/app-profile.ts';
import { createExtensionPoint } from '#shared/profile/extension-point.ts';

type Profile = Pick<AppProfileFacade, 'runtimeGeneration' | 'effective' | 'runtimeValueAt'>;

interface GenerationRecord {
  runtimeGeneration: number;
  /** The runtime generation in which the authentication settings last changed. */
  generation: number;
  settings: string;
}

const log = createCategoryLogger('Auth');
/** Each strategy returns a text that changes when a profile change must invalidate the signed-in context. */
const runtimeInvalidation = createExtensionPoint(
  {
    key: 'auth.runtimeInvalidation',
    configPath: 'auth.policy.runtimeInvalidation',
    strategies: { baseline: (profile: Profile) => canonicalJson(profile.effective?.auth ?? null) },
    defaultId: 'baseline',
  },
  AppProfile,
);
const records = new WeakMap<object, GenerationRecord>();

/** Returns a generation that advances only when the profile's authentication settings change. */
export function getAuthRuntimeProfileGeneration(profile: Profile): number {
  const { runtimeGeneration } = profile;
  const last = records.get(profile);
  if (last?.runtimeGeneration === runtimeGeneration) return last.generation;
  const strategyId = profile.runtimeValueAt(runtimeInvalidation.configPath);
  const settings = runtimeInvalidation.resolveValue(strategyId)(profile);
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
