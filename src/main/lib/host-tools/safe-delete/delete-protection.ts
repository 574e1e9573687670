import { AppProfile } from '#shared/profile/app-profile.ts';

const defaultThreshold = 50;

/** Returns whether agents may only delete to the trash. */
export function isFileDeleteProtectionEnabled(): boolean {
  return AppProfile.agent.globalProtection().fileDeleteProtection ?? true;
}

/** Returns the number of entries above which the user must confirm, or undefined if there is no limit. */
export function getBulkThreshold(): number | undefined {
  const { bulkDeleteProtection = true, bulkDeleteThreshold = defaultThreshold } =
    AppProfile.agent.globalProtection();
  return bulkDeleteProtection ? bulkDeleteThreshold : undefined;
}
