export const DEFAULT_PROFILE_ID = 'default';
const OFFICIAL_NUVIKWORK_PROFILE_ID = 'nuvikwork';

export interface ProfileOrigin {
  readonly id: string;
  readonly distribution?: string;
}

/** Returns true for a profile that the product's makers ship, and false for a customer profile. */
export function isOfficialProfileDistribution({ id, distribution }: ProfileOrigin): boolean {
  return distribution === 'official' || id.trim().toLowerCase() === DEFAULT_PROFILE_ID;
}

/** Returns true for the id of the official international profile. */
export function isOfficialNuvikworkProfileId(profileId: string): boolean {
  return profileId.trim().toLowerCase() === OFFICIAL_NUVIKWORK_PROFILE_ID;
}
