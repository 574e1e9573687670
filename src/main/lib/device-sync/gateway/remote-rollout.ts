import * as z from 'zod';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { deleteSetting, getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { featureGateNamespace } from '#shared/feature-gate.ts';

const log = createCategoryLogger('RemoteAccess');
const key = 'remote-access.enabled';

/** Whether the service offers remote access to the user. It is undefined until the service has answered. */
export const remoteRollout = defineGate<boolean | undefined>({
  key,
  defaultValue: undefined,
  whenAbsent: false,
  rule: exactlyTrue,
});

const visibleSnapshot = defineSetting({
  key: 'internal:remoteAccessVisibleFor',
  schema: z.string().nullable(),
  default: null,
  scope: 'device',
});

/** Remembers for whom the service has confirmed remote access, so that its entry shows at once after the next start. */
export function persistVisibleSnapshot(userId: string | undefined): void {
  const isAllowed = remoteRollout.get();
  const override = getGateRegistry().readLocalOverride(featureGateNamespace, key);
  if (isAllowed === undefined || override !== undefined) return;
  try {
    if (isAllowed && userId) setSetting(visibleSnapshot, userId);
    else deleteSetting(visibleSnapshot);
  } catch (error) {
    log.warn('Failed to persist remote visible snapshot', { error: errorMessage(error) });
  }
}

/** Returns whether the user is offered remote access. Until the service has answered, its last answer counts. */
export function isRemoteAccessOffered(userId: string | undefined): boolean {
  return remoteRollout.get() ?? (userId !== undefined && getSetting(visibleSnapshot) === userId);
}
