import { AppProfile } from '#shared/profile/app-profile.ts';

const defaultThreshold = 50;

/** Whether agents may delete only what the user can bring back. */
export function isFileDeleteProtectionEnabled(): boolean {
  return AppProfile.agent.globalProtection().fileDeleteProtection ?? true;
}

/** With more files and folders than this, the user is asked; undefined when they never are. */
export function getBulkThreshold(): number | undefined {
  const { bulkDeleteProtection = true, bulkDeleteThreshold = defaultThreshold } =
    AppProfile.agent.globalProtection();
  return bulkDeleteProtection ? bulkDeleteThreshold : undefined;
}
