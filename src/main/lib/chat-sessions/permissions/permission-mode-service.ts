import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import type { PermissionMode, PermissionModeState } from '#shared/chat-session/permission-mode.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  getSecurityPolicyMode,
  type SecurityPolicyDocument,
  type SecurityPolicyMode,
} from '#shared/profile/security-policy.ts';
import { PermissionPreference } from './permission-preference.ts';

interface Parts {
  preference: Pick<PermissionPreference, 'get' | 'set'>;
  securityPolicy: () => Readonly<Record<SecurityPolicyMode, SecurityPolicyDocument>>;
  log: CategoryLogger;
}

/** They need a sandbox, and the last one a model that reviews calls besides. */
const unavailableModes: Partial<Record<PermissionMode, string>> = {
  restricted_access:
    'Restricted access requires an enabled sandbox and restricted file access setting.',
  auto_review: 'Auto Mode requires an enabled and available sandbox and review model.',
};

/** Knows who decides on what the agent may not do by itself. */
export class PermissionModeService {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** What is in force now. A choice that cannot be stays stored, and counts again as soon as it can be. */
  getState(): PermissionModeState {
    const { preference, securityPolicy } = this.#parts;
    const documents = securityPolicy();
    const disabledModes = (['auto_review', 'full_access'] as const).filter(
      (mode) => !documents[mode].enabled,
    );
    const chosen = preference.get();
    const wanted = chosen ?? 'request_approval';
    const isInForce = !(wanted in unavailableModes) && this.#isAllowedByPolicy(wanted);
    return {
      mode: isInForce ? wanted : 'request_approval',
      source: chosen ? 'user' : 'default',
      unavailableModes: Object.keys(unavailableModes) as PermissionMode[],
      ...(disabledModes.length > 0 ? { disabledModes } : {}),
      ...(isInForce ? {} : { fallbackFrom: wanted }),
    };
  }

  /** Holds from the next call of a tool on. */
  setMode(mode: PermissionMode): PermissionModeState {
    if (!this.#isAllowedByPolicy(mode)) {
      throw new CodedError('PERMISSION_MODE_DISABLED', { details: { kind: 'permission', mode } });
    }
    const reason = unavailableModes[mode];
    if (reason) {
      throw new CodedError('PERMISSION_MODE_UNAVAILABLE', {
        details: { kind: 'permission', mode, reason },
      });
    }
    const { mode: previousMode, source: previousSource } = this.getState();
    this.#parts.preference.set(mode);
    const state = this.getState();
    const facts = { previousMode, previousSource, mode: state.mode, source: state.source };
    this.#parts.log.info('Global permission mode changed', facts);
    return state;
  }

  #isAllowedByPolicy(mode: PermissionMode): boolean {
    const policyMode = getSecurityPolicyMode(mode);
    return policyMode === 'request_approval' || this.#parts.securityPolicy()[policyMode].enabled;
  }
}

let service: PermissionModeService | undefined;

export function getPermissionModeService(): PermissionModeService {
  const log = createCategoryLogger('PermissionMode');
  service ??= new PermissionModeService({
    preference: new PermissionPreference({ secrets: () => getShell().secrets, log }),
    securityPolicy: () => AppProfile.agent.securityPolicy(),
    log,
  });
  return service;
}
