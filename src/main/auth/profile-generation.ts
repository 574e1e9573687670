import { canonicalJson } from '#shared/json.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';

interface Seen {
  runtimeGeneration: number;
  /** The generation in which the settings for signing in last changed. */
  generation: number;
  settings: string;
}

const seen = new WeakMap<object, Seen>();

/** Grows when the settings that signing in depends on have changed; the profile's own does with every one. */
export function getAuthRuntimeProfileGeneration(
  profile: Pick<AppProfileFacade, 'runtimeGeneration' | 'effective'>,
): number {
  const { runtimeGeneration } = profile;
  const last = seen.get(profile);
  if (last?.runtimeGeneration === runtimeGeneration) return last.generation;
  const settings = canonicalJson(profile.effective?.auth ?? null);
  const generation = last?.settings === settings ? last.generation : runtimeGeneration;
  seen.set(profile, { runtimeGeneration, generation, settings });
  return generation;
}
