import * as z from 'zod';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { addGateFeature, registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';

const log = createCategoryLogger('PersonalAssistant');

/** It is null until the service has answered for the first time on this computer. */
const enabledAtNextStart = defineSetting({
  key: 'internal:personal-assistant:enabled',
  schema: z.boolean().nullable(),
  default: null,
  scope: 'device',
});

/**
 * Returns whether the service had offered the assistant's access to tasks by the end of the last run. Until it offers it
 * again, the next run has none.
 */
export function takePersonalAssistantRollout(): boolean {
  try {
    const isEnabled = getSetting(enabledAtNextStart);
    if (isEnabled) setSetting(enabledAtNextStart, false);
    return isEnabled === true;
  } catch (error) {
    const message = 'Failed to initialize personal assistant rollout';
    log.warn(message, { error: errorMessage(error) });
    return false;
  }
}

let isEnabled: boolean | undefined;

/**
 * Returns whether the personal assistant may work with tasks. Once the service has answered on this computer, this stays
 * the same until the application ends.
 */
export function initializePersonalAssistantGray(): boolean {
  isEnabled ??= takePersonalAssistantRollout();
  return isEnabled;
}

/** Notes what the service offers, for the next start. Call `initializePersonalAssistantGray` before. */
export function registerPersonalAssistantFeature(): Dispose {
  let current: FeatureScope | undefined;
  return addGateFeature((scope) => {
    current = scope;
    if (!scope) return;
    const note = (value: unknown): void => {
      if (current !== scope || !scope.isCurrent()) return;
      // A new user switches remote access on only after this, and should not have to restart the application.
      if (getSetting(enabledAtNextStart) === null) isEnabled = value === true;
      setSetting(enabledAtNextStart, value === true);
    };
    registerFeatureGate({
      key: 'remote-access.personal-assistant',
      remoteOnly: true,
      dispatchDeletedAsNull: true,
      requireConfirmedInitialResponse: true,
      onChange: note,
      onFetchRecovered: note,
      onReset(reason) {
        if (current !== scope) return;
        current = undefined;
        if (reason === 'auth-transition') setSetting(enabledAtNextStart, false);
      },
    });
  });
}
