import { beforeEach, expect, test } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity } from '#test/identity.ts';
import { registerSecurityCenterFeatures } from './security-gate.ts';
import {
  getVzxSecurityProtectionPolicy,
  updateSecurityCenterSettings,
} from './security-settings.ts';

beforeEach(() => {
  openTestDatabase();
  return installTestIdentity();
});

test.for([
  [0, 1],
  [70_000, 50_000],
  [12.9, 12],
])('a threshold of %d is stored as %d', ([given, stored]) => {
  expect(updateSecurityCenterSettings({ bulkDeleteThreshold: given }).bulkDeleteThreshold).toBe(
    stored,
  );
});

test.for([
  ['darwin', 'local', 7, true],
  ['linux', 'vzx', 7, false],
  ['linux', 'local', 50, false],
] as const)(
  'on %s the policy for "%s" has the threshold %d and detection %s',
  ([platform, environment, threshold, detects]) => {
    registerSecurityCenterFeatures();
    updateSecurityCenterSettings({ bulkDeleteThreshold: 7 });
    expect(getVzxSecurityProtectionPolicy(environment, platform)).toMatchObject({
      bulkDeleteThreshold: threshold,
      sensitiveDataDetectionEnabled: detects,
    });
  },
);
