import * as z from 'zod';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { canonicalJson } from '#shared/json.ts';
import { defineScopedSetting } from '../internal-setting.ts';
import type { CacheScope } from './sources/source-strategy.ts';

const recordSchema = z.object({
  generation: z.int().positive(),
  fetchedAt: z.number().positive(),
  contentHash: z.string(),
  payload: z.unknown(),
});

type ModuleCacheRecord = z.infer<typeof recordSchema>;

interface ModuleCacheKey {
  sourceId: string;
  moduleKey: string;
  scope: CacheScope;
}

export interface ModuleCacheRepository {
  read: (key: ModuleCacheKey) => ModuleCacheRecord | undefined;
  write: (key: ModuleCacheKey, record: ModuleCacheRecord) => Promise<void>;
}

/** Returns the stored value of a module. A failed read counts as none, unless `throwOnError` is set. */
export function readClientConfigModuleCacheValue(
  key: ModuleCacheKey,
  options?: { throwOnError?: boolean },
): ModuleCacheRecord | undefined {
  return getSetting(settingOf(key), options) ?? undefined;
}

/** Keeps the last value of each module and scope in the settings store. */
export const moduleCacheRepository: ModuleCacheRepository = {
  read: readClientConfigModuleCacheValue,
  write: async (key, record) => setSetting(settingOf(key), record),
};

function settingOf(key: ModuleCacheKey) {
  return defineScopedSetting('internal:client-config-module:', [canonicalJson(key)], recordSchema);
}
