import { readFileSync } from 'node:fs';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { mergeRuntime } from '#shared/profile/merge.ts';
import type { ProfileDefinition } from '#shared/profile/profile-types.ts';
import { isModeList } from '#shared/profile/runtime-modes.ts';

interface LocalAuthOverride {
  auth: { sources: { premiumApiBaseUrl?: string; premiumAccountBaseUrl?: string } };
  upgrade: { sources: { premiumCentralBaseUrl?: string } };
}

const log = createCategoryLogger('LocalAuthOverride');

/** Returns the profile with the premium service addresses from the device's override file, if it has any. */
export function applyLocalAuthOverride(
  profile: ProfileDefinition,
  file = getDeviceDataPath(profile.static.localOverrideFile || 'env-local.json'),
): ProfileDefinition {
  const override = readLocalAuthOverride(file);
  if (!override) return profile;
  const { premiumApiBaseUrl = null, premiumAccountBaseUrl = null } = override.auth.sources;
  const { premiumCentralBaseUrl = null } = override.upgrade.sources;
  const addresses = { premiumApiBaseUrl, premiumAccountBaseUrl, premiumCentralBaseUrl };
  log.info('本地覆盖生效：登录 / 模型网关 / 旗舰中心化升级地址已被本地覆盖文件替换', {
    file,
    ...addresses,
  });
  const { runtime } = profile;
  return {
    ...profile,
    runtime: isModeList(runtime)
      ? runtime.map((mode) => ({ ...mode, runtime: mergeRuntime(mode.runtime, override) }))
      : mergeRuntime(runtime, override),
  };
}

export function readLocalAuthOverride(file: string): LocalAuthOverride | null {
  let content: string;
  try {
    content = readFileSync(file, 'utf8');
  } catch {
    log.debug('本地覆盖文件不存在或不可读，沿用 profile 默认登录地址', { file });
    return null;
  }
  const values = parseJson(content);
  if (!isRecord(values)) {
    const isJson = values !== undefined;
    log.warn(`本地覆盖文件${isJson ? '顶层不是对象' : ' JSON 非法'}，已忽略`, { file });
    return null;
  }
  const read = (key: string): string | undefined => {
    const value = values[key];
    return typeof value === 'string' ? value.trim() || undefined : undefined;
  };
  const premiumApiBaseUrl = read('premiumApiBaseUrl');
  const premiumAccountBaseUrl = read('premiumAccountBaseUrl');
  const premiumCentralBaseUrl = read('premiumCentralUpgradeBaseUrl');
  if (!premiumApiBaseUrl && !premiumAccountBaseUrl && !premiumCentralBaseUrl) {
    log.debug('本地覆盖文件存在但无 premium 键，沿用 profile 默认登录地址', { file });
    return null;
  }
  return {
    auth: { sources: { premiumApiBaseUrl, premiumAccountBaseUrl } },
    upgrade: { sources: { premiumCentralBaseUrl } },
  };
}
