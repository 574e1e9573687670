import * as z from 'zod';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { parseIfText } from '#main/lib/config/gates/value-rules.ts';
import { setLimitBytes } from '#main/lib/data/messages/history-window.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { defineScopedSetting, storeOrDelete } from '../internal-setting.ts';
import { scopeOwner } from '../service/feature-scope.ts';

const HISTORY_DISPLAY_LIMIT_KEY = 'history.display-limit';
const HISTORY_DISPLAY_LIMIT_SETTING_PREFIX = 'internal:history-display-limit:';

const mebibytesSchema = z.int().min(1).max(256);
const gateValueSchema = z.object({ maxDisplayMiB: mebibytesSchema });

let registrations = 0;

/** Makes the byte budget of history reads follow the service. The scope's last limit applies until it answers. */
export function registerHistoryDisplayLimitFeature(featureScope: FeatureScope | undefined): void {
  const registration = ++registrations;
  const scope = captureHistoryScope(featureScope);
  applyLimit(scope ? getSetting(scope.setting) : null);

  const accept = (value: unknown): void => {
    if (registration !== registrations || !scope?.isCurrent()) return;
    const mebibytes = gateValueSchema.safeParse(parseIfText(value)).data?.maxDisplayMiB ?? null;
    applyLimit(mebibytes);
    storeOrDelete(scope.setting, mebibytes);
  };
  registerFeatureGate({
    key: HISTORY_DISPLAY_LIMIT_KEY,
    defaults: null,
    remoteOnly: true,
    dispatchDeletedAsNull: true,
    requireConfirmedInitialResponse: true,
    onChange: accept,
    onFetchRecovered: accept,
    onReset: () => applyLimit(null),
  });
}

function captureHistoryScope(scope: FeatureScope | undefined) {
  if (!scope?.isCurrent()) return undefined;
  const fields = [scope.sourceKey, ...scopeOwner(scope)];
  const setting = defineScopedSetting(
    HISTORY_DISPLAY_LIMIT_SETTING_PREFIX,
    fields,
    mebibytesSchema,
  );
  return { setting, isCurrent: scope.isCurrent };
}

/** Null restores the default. */
function applyLimit(mebibytes: number | null): void {
  setLimitBytes(mebibytes === null ? undefined : mebibytes * 1024 * 1024);
}
