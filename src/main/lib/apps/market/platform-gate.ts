import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { addGateFeature, registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { parseIfText } from '#main/lib/config/gates/value-rules.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { defineScopedSetting, storeOrDelete } from '#main/lib/remote-config/internal-setting.ts';
import { scopeOwner } from '#main/lib/remote-config/service/feature-scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { NKAPP_RUNTIME_CONFIG } from '#shared/profile/manifest/nkapp-runtime.ts';
import {
  type AutoUpdatePolicies,
  autoUpdatePolicySchema,
  getAutoUpdatePolicies,
} from './update-policy.ts';

const visibilitySchema = z.object({
  enabled: z.boolean(),
  /** False leaves only the applications that are part of the product. */
  userApps: z.boolean().default(true),
});

const featureSchema = visibilitySchema.extend({ autoUpdate: autoUpdatePolicySchema.optional() });

type Visibility = z.infer<typeof visibilitySchema>;

/** Whether the signed-in identity may use applications. */
export interface NkappAdmissionState {
  /** "undecided" until the service has answered for this identity for the first time. */
  readonly state: 'undecided' | 'disabled' | 'enabled';
  readonly userAppsEnabled: boolean;
  /** Increases with each change. */
  readonly generation: number;
}

interface Deps {
  isAllowedByProfile: () => boolean;
  policies: Pick<AutoUpdatePolicies, 'update'>;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Follows the remote switch of the application platform for the signed-in identity. */
export class NkappAdmission {
  readonly #deps: Deps;
  readonly #changes = new Emitter();
  readonly #identityChanges = new Emitter();
  #visibility: Visibility | null | undefined;
  #registration: { source: FeatureScope } | undefined;
  #state: NkappAdmissionState = { state: 'undecided', userAppsEnabled: false, generation: 0 };
  #announcedGeneration = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly subscribe = this.#changes.on;
  /** Calls the listener when the state belongs to another identity from now on. */
  readonly subscribeIdentityChange = this.#identityChanges.on;

  read(): NkappAdmissionState {
    const isCurrent = this.#registration?.source.isCurrent() === true;
    return this.#resolve(isCurrent ? this.#visibility : undefined);
  }

  /** Tells the listeners if the state has changed for another reason, such as a new profile. */
  refresh(): void {
    const { generation } = this.read();
    if (generation === this.#announcedGeneration) return;
    this.#announcedGeneration = generation;
    this.#changes.emit();
  }

  /** Binds the switch to the source of remote values. The answer of an earlier session applies until it has answered. */
  readonly registerNkappFeature = (source: FeatureScope | undefined): void => {
    const registration = source && { source };
    this.#registration = registration;
    this.#visibility = source && (getSetting(settingOf(source)) ?? undefined);
    this.#identityChanges.emit();
    this.refresh();
    if (!source) return;

    const isCurrent = (): boolean => this.#registration === registration && source.isCurrent();
    const accept = async (value: unknown): Promise<void> => {
      if (!isCurrent()) return;
      const feature = value ?? null;
      const parsed = featureSchema.nullable().safeParse(parseIfText(feature));
      if (!parsed.success) {
        const gate = NKAPP_RUNTIME_CONFIG.rolloutKey;
        this.#deps.log.warn('Invalid NKAPP config; keeping last valid device config', { gate });
        return;
      }
      const { autoUpdate, ...visibility } = parsed.data ?? {};
      this.#show(source, parsed.data && visibilitySchema.parse(visibility));
      await this.#deps.policies.update(autoUpdate);
    };
    registerFeatureGate({
      key: NKAPP_RUNTIME_CONFIG.rolloutKey,
      dispatchDeletedAsNull: true,
      requireConfirmedInitialResponse: true,
      remoteOnly: true,
      onChange: accept,
      onFetchRecovered: (value) => void accept(value),
      onReset: () => {
        if (this.#registration !== registration) return;
        this.#registration = undefined;
        this.refresh();
      },
    });
  };

  #show(source: FeatureScope, visibility: Visibility | null): void {
    this.#visibility = visibility;
    try {
      const setting = settingOf(source);
      if (!isDeepStrictEqual(getSetting(setting), visibility)) storeOrDelete(setting, visibility);
    } catch (error) {
      this.#deps.log.warn('Failed to store the NKAPP config', { error: errorMessage(error) });
    }
    this.refresh();
  }

  #resolve(visibility: Visibility | null | undefined): NkappAdmissionState {
    const isEnabled = this.#deps.isAllowedByProfile() && visibility?.enabled === true;
    const isUndecided = this.#deps.isAllowedByProfile() && visibility === undefined;
    const state = isUndecided ? 'undecided' : isEnabled ? 'enabled' : 'disabled';
    const userAppsEnabled = isEnabled && visibility?.userApps === true;
    const known = this.#state;
    if (state !== known.state || userAppsEnabled !== known.userAppsEnabled) {
      this.#state = { state, userAppsEnabled, generation: known.generation + 1 };
    }
    return this.#state;
  }
}

function settingOf(source: FeatureScope) {
  const fields = [source.sourceKey, ...scopeOwner(source)];
  return defineScopedSetting('internal:nkapp-visibility:', fields, visibilitySchema);
}

let admission: NkappAdmission | undefined;

/** The platform asks for its remote switch when it is first used. */
export function getNkappAdmission(): NkappAdmission {
  if (admission) return admission;
  const created = new NkappAdmission({
    isAllowedByProfile: () => AppProfile.isNkappAllowedByProfile(),
    policies: getAutoUpdatePolicies(),
    log: createCategoryLogger('AppPlatform'),
  });
  admission = created;
  AppProfile.onRuntimeChange(() => created.refresh());
  addGateFeature(created.registerNkappFeature);
  return created;
}

export function isNkappAdmissionEnabled(): boolean {
  return getNkappAdmission().read().state === 'enabled';
}

/** Describes how the office component was opened, in the words that usage statistics know. */
export function nkofficeOpenContext(input: unknown): Record<string, string> {
  const given = isRecord(input) ? input : {};
  const keep = (field: string, known: readonly string[]): string =>
    known.find((word) => word === given[field]) ?? 'unknown';
  return {
    source: keep('source', ['file_card', 'artifact_space', 'task_monitor']),
    session_kind: keep('session_kind', ['local', 'remote', 'cloud']),
    file_presence: keep('file_presence', ['present']),
  };
}
