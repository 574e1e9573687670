import * as z from 'zod';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import {
  exactlyTrue,
  nullOrBoolean,
  parseIfText,
  type ValueRule,
} from '#main/lib/config/gates/value-rules.ts';
import type { Setting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { defineScopedSetting, storeOrDelete } from '../internal-setting.ts';
import { scopeOwner } from '../service/feature-scope.ts';
import { getConfigService } from '../service/remote-config.ts';

const log = createCategoryLogger('FeatureGates');

const PAGES_DIRECTORY_PUBLISH_FEATURE_KEY = 'pages.directory-publish.enabled';
const MARLO_MEMORY_IMPORT_FEATURE_KEY = 'memory.marlo-import.enabled';

interface RolloutDefinition {
  key: string;
  /** Names the rollout in the log. */
  label: string;
  defaultValue: boolean;
  rule: ValueRule<boolean>;
  settingOf: (scope: FeatureScope) => Setting<boolean | null>;
  /** Returns what to store for a remote value. Null deletes the setting. */
  toStored: (value: unknown) => boolean | null;
  changeMessage?: string;
}

/** A gate that remembers its last value per scope, so that the next start knows it before the service answers. */
class PersistedRollout {
  readonly #definition: RolloutDefinition;
  readonly #changed = new Emitter();
  /** Fires when `get` may return something else. */
  readonly onChanged = this.#changed.on;
  #current: { scope: FeatureScope; isEnabled: boolean } | undefined;

  constructor(definition: RolloutDefinition) {
    this.#definition = definition;
  }

  /** Returns the flag of the registered scope, or undefined if that scope has ended. */
  get(): boolean | undefined {
    return this.#current?.scope.isCurrent() ? this.#current.isEnabled : undefined;
  }

  readStored(scope: FeatureScope): boolean {
    return getSetting(this.#definition.settingOf(scope)) ?? this.#definition.defaultValue;
  }

  register(scope: FeatureScope | undefined): void {
    const { key, label, rule, settingOf, toStored, changeMessage } = this.#definition;
    this.#current = undefined;
    if (!scope?.isCurrent()) return;
    const setting = settingOf(scope);
    const record = { scope, isEnabled: this.readStored(scope) };
    this.#current = record;
    this.#changed.emit();

    const accept = (value: unknown, context?: { localOverride: boolean }): void => {
      if (this.#current !== record || !scope.isCurrent()) return;
      const enabled = rule(value);
      if (enabled === undefined) {
        log.warn(`${label} gate payload is not valid, ignoring`);
        return;
      }
      if (changeMessage && enabled !== record.isEnabled) log.info(changeMessage, { enabled });
      record.isEnabled = enabled;
      this.#changed.emit();
      if (context?.localOverride || toStored(value) === getSetting(setting)) return;
      try {
        storeOrDelete(setting, toStored(value));
      } catch (error) {
        log.warn(`Failed to persist ${label} rollout`, { error: errorMessage(error) });
      }
    };
    registerFeatureGate({
      key,
      dispatchDeletedAsNull: true,
      requireConfirmedInitialResponse: true,
      onChange: accept,
      onFetchRecovered: accept,
      onReset: () => {
        if (this.#current === record) this.#current = undefined;
      },
    });
  }
}

const pagesDirectoryPublish = new PersistedRollout({
  key: PAGES_DIRECTORY_PUBLISH_FEATURE_KEY,
  label: 'Pages directory publish',
  defaultValue: true,
  rule: nullOrBoolean,
  settingOf: (scope) => {
    const fields = [...scopeOwner(scope), scope.clientVersion, scope.sourceKey];
    return defineScopedSetting('internal:pages-directory-publish:', fields, z.boolean());
  },
  toStored: (value) => (typeof value === 'boolean' ? value : null),
  changeMessage: 'Pages directory publish rollout updated',
});

const marloMemoryImport = new PersistedRollout({
  key: MARLO_MEMORY_IMPORT_FEATURE_KEY,
  label: 'Marlo memory import',
  defaultValue: false,
  rule: exactlyTrue,
  settingOf: (scope) => {
    const environment = getServiceEndpoints().getDeploymentEnvironment();
    const fields = [environment, scope.sourceKey, scope.clientVersion, ...scopeOwner(scope)];
    return defineScopedSetting('internal:marlo-memory-import:v1:', fields, z.boolean());
  },
  toStored: (value) => exactlyTrue(value) || null,
});

const googleConnector = new PersistedRollout({
  key: 'connectors.google',
  label: 'Google connector',
  defaultValue: true,
  rule: readGoogleConnectorValue,
  settingOf: (scope) =>
    defineScopedSetting('internal:google-connector:', scopeOwner(scope), z.boolean()),
  toStored: (value) => (value === null ? null : (readGoogleConnectorValue(value) ?? null)),
  changeMessage: 'Google connector gate changed',
});

/** Accepts a boolean, `{ enabled }` and the JSON text of either. Anything else changes nothing. */
function readGoogleConnectorValue(value: unknown): boolean | undefined {
  if (value === null) return true;
  const parsed = parseIfText(value);
  const enabled = isRecord(parsed) ? parsed.enabled : parsed;
  return typeof enabled === 'boolean' ? enabled : undefined;
}

export function registerPersistedRolloutFeatures(scope: FeatureScope | undefined): void {
  googleConnector.register(scope);
  pagesDirectoryPublish.register(scope);
  marloMemoryImport.register(scope);
}

/** Returns whether a directory may be published as a site. It also answers while the client restarts. */
export function isPagesDirectoryPublishEnabled(
  readScope = () => getConfigService().readCurrentFeatureScope(),
): boolean {
  const registered = pagesDirectoryPublish.get();
  if (registered !== undefined) return registered;
  const scope = readScope();
  return scope !== undefined && pagesDirectoryPublish.readStored(scope);
}

export function isGoogleConnectorGateOpen(): boolean {
  return googleConnector.get() ?? true;
}

export const onGoogleConnectorGateChanged = googleConnector.onChanged;

export function isMarloMemoryImportEnabled(): boolean {
  return marloMemoryImport.get() ?? false;
}
