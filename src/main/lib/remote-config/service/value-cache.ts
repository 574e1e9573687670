import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { defineScopedSetting } from '../internal-setting.ts';
import { configValuesSchema } from './config-client.ts';
import type { ConfigServiceDeps } from './config-service.ts';
import { scopeOwner } from './feature-scope.ts';

/** Keeps the last values of each identity in the settings store, for a start without a network. */
export function createValueCache(log: CategoryLogger): ConfigServiceDeps['cache'] {
  const settingOf = (scope: FeatureScope) => {
    const fields = [scope.sourceKey, ...scopeOwner(scope)];
    return defineScopedSetting('internal:remote-config:', fields, configValuesSchema);
  };
  return {
    read: (scope) => getSetting(settingOf(scope)) ?? undefined,
    write(scope, values) {
      try {
        setSetting(settingOf(scope), values);
      } catch (error) {
        log.warn('Failed to cache the remote configuration', { error: errorMessage(error) });
      }
    },
  };
}
