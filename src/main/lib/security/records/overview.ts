import { statSync } from 'node:fs';
import * as z from 'zod';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { isSecurityCenterEnabled } from '../security-gate.ts';
import {
  countSecurityApprovalRecordsSince,
  countSecurityProtectionRecordsSince,
} from './security-records.ts';

const dayMs = 24 * 3_600_000;

const installationSetting = defineSetting({
  key: 'internal:installation',
  schema: z
    .object({
      installedAt: z.number().positive(),
      source: z.enum(['first_launch', 'user_data_creation']),
    })
    .nullable(),
  default: null,
  scope: 'device',
});

export function getSecurityCenterOverview(now = Date.now()) {
  if (!isSecurityCenterEnabled())
    return { approvalCount30Days: 0, protectionCount30Days: 0, protectedDays: 0 };
  const since = now - 30 * dayMs;
  return {
    approvalCount30Days: countSecurityApprovalRecordsSince(since),
    protectionCount30Days: countSecurityProtectionRecordsSince(since),
    protectedDays: Math.max(1, Math.ceil((now - getAppInstallationTime(now)) / dayMs)),
  };
}

function getAppInstallationTime(now: number): number {
  const stored = getSetting(installationSetting);
  if (stored) return stored.installedAt;
  const createdAt = readCreationTime(getDeviceUserDataDir());
  const isKnown = createdAt > 0 && createdAt <= now;
  const installedAt = isKnown ? createdAt : now;
  setSetting(installationSetting, {
    installedAt,
    source: isKnown ? 'user_data_creation' : 'first_launch',
  });
  return installedAt;
}

/** Returns 0 if the time is unknown, as file systems without creation times do. */
function readCreationTime(directory: string): number {
  try {
    return Math.floor(statSync(directory).birthtimeMs);
  } catch {
    return 0;
  }
}
