import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';

const multiCliPolicy = defineGate({
  key: 'harness.multi-cli.enabled',
  defaultValue: false,
  rule: exactlyTrue,
});

export const defaultOpenCodeGate = defineGate({
  key: 'harness.multi-cli.default-opencode',
  defaultValue: false,
  rule: exactlyTrue,
});

export interface MultiHarnessFacts {
  requiredHarness?: string;
  profileOverride: boolean | undefined;
  sessionMgmtEnabled: boolean;
  isIdentityCurrent: boolean;
  isAppModeSelectable: boolean;
  isProfileFlagOn: boolean;
  remoteValue: boolean;
}

/** Returns whether the catalogue may put new conversations on another engine than the built-in one. */
export function isHarnessMultiCliEnabled(facts = readFacts()): boolean {
  if (facts.requiredHarness) return true;
  if (facts.profileOverride !== undefined) return facts.profileOverride;
  if (!facts.sessionMgmtEnabled || !facts.isIdentityCurrent) return false;
  return (facts.isAppModeSelectable && facts.isProfileFlagOn) || facts.remoteValue;
}

/** Returns whether the user may choose engines, which they may unless the deployment has decided otherwise. */
export function mayUserChooseEngine({ requiredHarness, profileOverride } = readFacts()): boolean {
  return !requiredHarness && profileOverride !== false;
}

function readFacts(): MultiHarnessFacts {
  const { requiredHarness, sessionMgmtEnabled } = runtimeServicesExtension.resolve();
  return {
    requiredHarness,
    sessionMgmtEnabled,
    profileOverride: AppProfile.agent.harnessMultiCliOverride(),
    isIdentityCurrent: getAuthManagerV2().getAuthRuntimeLaunchContextSnapshot() !== null,
    isAppModeSelectable: AppProfile.runtimeModes.length > 1,
    isProfileFlagOn: AppProfile.policy.flag('sessions.newSessionMultiCliEnabled'),
    remoteValue: multiCliPolicy.get(),
  };
}
