import type { DeviceSnapshot } from '../artifacts/types.ts';
import type { EligibilityCheck, EligibilityResult } from './types.ts';

interface EligibilityProfile {
  id: string;
  /** Only false disables the profile. */
  enabled?: boolean;
  platform?: string;
  architecture?: string;
  minimumMemoryBytes?: number;
}

export interface EligibilityPolicy {
  enabled: boolean;
  version: string;
  profiles: readonly EligibilityProfile[];
}

/** Returns whether one of the enabled profiles accepts the device, and otherwise what it lacks for each of them. */
export function checkLocalInferenceEligibility(
  device: DeviceSnapshot,
  policy: EligibilityPolicy,
): EligibilityResult {
  const refuse = (
    reason: EligibilityResult['reason'],
    failedChecks: readonly EligibilityCheck[] = [],
  ): EligibilityResult => ({
    eligible: false,
    reason,
    policyVersion: policy.version,
    failedChecks,
  });
  if (!policy.enabled) return refuse('policy_disabled');
  const profiles = policy.profiles.filter(({ enabled }) => enabled !== false);
  if (profiles.length === 0) return refuse('no_enabled_profile');
  const allFailed: EligibilityCheck[] = [];
  for (const profile of profiles) {
    const failedChecks = findFailedChecks(device, profile);
    if (failedChecks.length === 0) {
      return {
        eligible: true,
        reason: 'matched',
        policyVersion: policy.version,
        matchedProfileId: profile.id,
        failedChecks,
      };
    }
    allFailed.push(...failedChecks);
  }
  return refuse('not_allowlisted', allFailed);
}

function findFailedChecks(
  { os, memory }: DeviceSnapshot,
  { id: profileId, platform, architecture, minimumMemoryBytes }: EligibilityProfile,
): EligibilityCheck[] {
  const checks: EligibilityCheck[] = [];
  if (platform && os.platform !== platform) {
    checks.push({ profileId, requirement: 'platform', expected: platform, actual: os.platform });
  }
  if (architecture && os.architecture !== architecture) {
    const actual = os.architecture;
    checks.push({ profileId, requirement: 'architecture', expected: architecture, actual });
  }
  if (minimumMemoryBytes && !((memory.totalBytes ?? 0) >= minimumMemoryBytes)) {
    const actual = memory.totalBytes;
    checks.push({ profileId, requirement: 'memory', expected: minimumMemoryBytes, actual });
  }
  return checks;
}
