import { useProfileOverride } from '../configuration/profile-override.ts';

/** Returns the industry edition that the user has selected, whose markets may hold other items. */
export function useIndustryCode(): string | undefined {
  const profile = useProfileOverride();
  return profile?.snapshot.industryEditionSelection.selectedIndustryCode ?? undefined;
}
