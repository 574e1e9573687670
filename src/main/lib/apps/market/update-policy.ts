import { lstatSync, readFileSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  configServiceSourceKey,
  resolveConfigServiceParams,
} from '#main/lib/remote-config/service/service-params.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';

export const autoUpdatePolicySchema = z.object({
  enabled: z.boolean(),
  /** "*" allows every application. */
  allowedAppIds: z.array(z.string().min(1).max(256)).max(4096).optional(),
});

export type AutoUpdatePolicy = z.infer<typeof autoUpdatePolicySchema>;

/** Which applications may be updated without asking the user. */
export interface AutoUpdateSnapshot {
  readonly enabled: boolean;
  /** ["*"] allows every application. */
  readonly allowedAppIds: readonly string[];
  /** Increases whenever the policy changes, so that a running update can notice it. */
  readonly generation: number;
  readonly source: 'profile' | 'default' | 'mirt-device';
  readonly reason: string;
}

/** Names the remote configuration that a policy comes from. */
export interface AutoUpdateScope {
  product: string;
  profileId: string;
  modeId: string;
  sourceKey: string;
  clientVersion: string;
}

interface Deps {
  isEnabledByProfile: () => boolean;
  /** Returns undefined while no remote policy can apply. */
  readScope: () => AutoUpdateScope | undefined;
  /** Holds the last policy of each scope, so that it also applies offline. */
  directory: () => string;
  log: CategoryLogger;
}

const cacheKey = 'nkapp-auto-update';
const maxCacheBytes = 512 * 1024;

/** Decides which applications may update themselves, from the profile and the remote policy. */
export class AutoUpdatePolicies {
  readonly #deps: Deps;
  readonly #changes: Emitter<AutoUpdateSnapshot>;
  readonly #writes = new KeyedMutex();
  /** By scope key. Undefined stands for a scope without a valid policy. */
  readonly #known = new Map<string, AutoUpdatePolicy | undefined>();
  #stateKey: string | undefined;
  #snapshot: AutoUpdateSnapshot | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#changes = new Emitter((error) =>
      deps.log.warn('NKAPP automatic update policy listener failed', {
        error: errorMessage(error),
      }),
    );
  }

  /** Calls the listener after each new generation. */
  readonly onChange = (listener: (snapshot: AutoUpdateSnapshot) => void) =>
    this.#changes.on(listener);

  /** Resolves the policy that applies now, and tells the listeners if it has changed. */
  read(): AutoUpdateSnapshot {
    if (!this.#deps.isEnabledByProfile()) {
      return this.#publish('profile-disabled', 'profile', 'profile-disabled');
    }
    const scope = this.#deps.readScope();
    if (!scope) {
      return this.#publish('mirt-source-unavailable', 'default', 'mirt-source-unavailable');
    }
    const scopeKey = JSON.stringify(scope);
    if (!this.#known.has(scopeKey)) this.#known.set(scopeKey, this.#readCache(scope));
    const policy = this.#known.get(scopeKey);
    if (!policy) return this.#publish(scopeKey, 'default', 'mirt-policy-unavailable');
    if (!policy.enabled) return this.#publish(scopeKey, 'mirt-device', 'mirt-disabled');
    const ids = policy.allowedAppIds ?? [];
    if (ids.length === 0) return this.#publish(scopeKey, 'mirt-device', 'empty-allowlist');
    return this.#publish(scopeKey, 'mirt-device', 'mirt-enabled', ids);
  }

  /** Adopts the remote policy for the current scope, or forgets it. */
  async update(policy: AutoUpdatePolicy | undefined): Promise<void> {
    const scope = this.#deps.readScope();
    if (!scope) return;
    this.#known.set(JSON.stringify(scope), policy);
    this.read();
    // The policy already applies. If it cannot be stored, it only has to be fetched again after the next start.
    await this.#writes
      .run('', () => this.#writeCache(scope, policy))
      .catch((error: unknown) =>
        this.#deps.log.warn('Failed to store the NKAPP automatic update policy', {
          error: errorMessage(error),
        }),
      );
  }

  #publish(
    scopeKey: string,
    source: AutoUpdateSnapshot['source'],
    reason: string,
    ids: readonly string[] = [],
  ): AutoUpdateSnapshot {
    const enabled = ids.length > 0;
    const allowedAppIds = ids.includes('*') ? ['*'] : [...new Set(ids)].toSorted();
    const stateKey = JSON.stringify([scopeKey, enabled, allowedAppIds]);
    const isNew = stateKey !== this.#stateKey;
    const generation = (this.#snapshot?.generation ?? 0) + (isNew ? 1 : 0);
    const snapshot = Object.freeze({
      enabled,
      allowedAppIds: Object.freeze(allowedAppIds),
      generation,
      source,
      reason,
    });
    this.#snapshot = snapshot;
    if (!isNew) return snapshot;
    this.#stateKey = stateKey;
    this.#deps.log.info('NKAPP automatic update policy resolved', {
      generation,
      source,
      reason,
      enabled,
      allowedAppCount: allowedAppIds.length,
    });
    this.#changes.emit(snapshot);
    return snapshot;
  }

  #fileOf(scope: AutoUpdateScope): string {
    return path.join(this.#deps.directory(), `${sha256Hex(JSON.stringify(scope))}.json`);
  }

  #readCache(scope: AutoUpdateScope): AutoUpdatePolicy | undefined {
    const file = this.#fileOf(scope);
    try {
      const stats = lstatSync(file);
      const isReadable = stats.isFile() && stats.size <= maxCacheBytes;
      const record = isReadable ? parseJson(readFileSync(file, 'utf8')) : undefined;
      const { success, data } = cacheSchema.safeParse(record);
      if (success && isDeepStrictEqual(data.scope, scope)) return data.value;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
    }
    this.#deps.log.warn('NKAPP automatic update policy cache ignored', {
      reason: 'invalid-device-cache',
    });
    return undefined;
  }

  async #writeCache(scope: AutoUpdateScope, value: AutoUpdatePolicy | undefined): Promise<void> {
    const file = this.#fileOf(scope);
    if (!value) return rm(file, { force: true });
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFileAtomic(file, JSON.stringify({ schemaVersion: 1, key: cacheKey, scope, value }));
  }
}

const cacheSchema = z.object({
  schemaVersion: z.literal(1),
  key: z.literal(cacheKey),
  scope: z.looseObject({}),
  value: autoUpdatePolicySchema,
});

let policies: AutoUpdatePolicies | undefined;

export function getAutoUpdatePolicies(): AutoUpdatePolicies {
  const log = createCategoryLogger('AppUpdates');
  return (policies ??= new AutoUpdatePolicies({
    isEnabledByProfile: () => AppProfile.policy.nkappAutoUpdate().enabled,
    readScope: () => readPolicyScope(log),
    directory: () => getDevizovevPath('nkapps-state', 'auto-update-policies-v2'),
    log,
  }));
}

export function readNkappAutoUpdatePolicy(): AutoUpdateSnapshot {
  return getAutoUpdatePolicies().read();
}

function readPolicyScope(log: CategoryLogger): AutoUpdateScope | undefined {
  if (!AppProfile.isReady || getAuthManagerV2().getAuthRealm() === 'premiumIam') return undefined;
  try {
    return {
      product: PRODUCT,
      profileId: AppProfile.id,
      modeId: AppProfile.appModeId,
      sourceKey: configServiceSourceKey(resolveConfigServiceParams()),
      clientVersion: getApplicationVersion(),
    };
  } catch (error) {
    log.warn('NKAPP automatic update policy source unavailable', { error: errorMessage(error) });
    return undefined;
  }
}
