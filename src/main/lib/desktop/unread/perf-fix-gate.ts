import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const log = createCategoryLogger('SessionUnread');

let current: FeatureScope | undefined;
let isDisabled = false;

/** Binds the switch that turns off the caches of the unread marks to the signed-in account. */
export function registerDesktopUnreadPerfFixFeature(scope: FeatureScope | undefined): void {
  isDisabled = false;
  current = scope;
  const apply = (value: unknown): void => {
    if (current !== scope || !scope?.isCurrent()) return;
    isDisabled = value === true;
    const data = { disabled: isDisabled, received: value ?? null };
    log.info('Desktop unread perf fix gate applied', data);
  };
  registerFeatureGate({
    key: 'desktop.unread-perf-fix.disabled',
    defaults: false,
    dispatchDeletedAsNull: true,
    onChange: apply,
    onFetchRecovered: apply,
  });
}

export function isUnreadPerfFixDisabled(): boolean {
  return isDisabled;
}
