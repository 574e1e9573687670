import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { KpwProfilePrecheckError, type KpwProfileIdentity } from './profile-error.ts';
import type { ManagedIdentityFacts } from './profile-identity-cache.ts';

const profileSchema = z.object({
  name: z.string(),
  corpId: z.string(),
  userId: z.string().optional(),
  userName: z.string().optional(),
});
const metadataSchema = z.object({
  profiles: z.array(profileSchema),
  /** Maps an organisation to the selector of its current profile. */
  orgCurrentProfiles: z.record(z.string(), z.string()).default({}),
});

type KpwProfile = z.infer<typeof profileSchema>;
export type KpwProfileMetadata = z.infer<typeof metadataSchema>;

/** Reads the tool's profiles. */
export async function readKpwProfileMetadata(directory: string): Promise<KpwProfileMetadata> {
  const text = await readFile(path.join(directory, 'profiles.json'), 'utf8').catch(() => '');
  const { data } = metadataSchema.safeParse(parseJson(text));
  return data ?? failMetadata('profile_metadata_unreadable');
}

/** Returns where the tool keeps its profiles when it runs with this environment. */
export function resolveKpwManagedProfileConfigDirectory(
  env: Readonly<Record<string, string | undefined>>,
  workingDirectory = process.cwd(),
  platform = process.platform,
): string {
  const isWindows = platform === 'win32';
  const read = (name: string): string | undefined =>
    isWindows ? Object.entries(env).find(([key]) => key.toUpperCase() === name)?.[1] : env[name];
  const directory = read('KPW_CONFIG_DIR');
  if (directory) return path.resolve(workingDirectory, directory);
  const home = read(isWindows ? 'USERPROFILE' : 'HOME');
  if (!home) return failMetadata('profile_config_directory_missing');
  return path.resolve(workingDirectory, home, '.kpw');
}

/** Earlier versions of the tool wrote an organisation's selector in this form. */
const historicalSelector = /^corp:(.+)$/;
/** Names a member of an organisation: "organisation/user". */
const compoundSelector = /^([^/]+)\/(.+)$/;

/** Returns the profile that a command selects, as the tool itself would find it. */
export function resolveProfileSelection(
  { profiles, orgCurrentProfiles }: KpwProfileMetadata,
  given: string,
): KpwProfile {
  const selector = given.trim();
  const findCorpId = (text: string): string | undefined =>
    profiles.find(({ corpId }) => corpId === text)?.corpId;
  const among = (corpId: string) => profiles.filter((profile) => profile.corpId === corpId);

  const historical = findCorpId(historicalSelector.exec(selector)?.[1] ?? '');
  if (historical) return requireUnique(among(historical).filter(({ userId }) => !userId));

  const [, organization, user] = compoundSelector.exec(selector) ?? [];
  if (organization && user) {
    const corpId = findCorpId(organization);
    const members = corpId === undefined ? [] : among(corpId);
    return (
      members.find(({ userId }) => userId === user) ??
      requireUnique(members.filter(({ userName }) => userName?.trim() === user))
    );
  }

  const corpId = findCorpId(selector);
  if (corpId === undefined) {
    return requireUnique(profiles.filter(({ name }) => name.trim() === selector));
  }
  const members = among(corpId);
  const currentUser = compoundSelector.exec(orgCurrentProfiles[corpId] ?? '')?.[2];
  return (
    members.find(({ userId }) => userId !== undefined && userId === currentUser) ??
    members.find(({ userId }) => !userId) ??
    requireUnique(members)
  );
}

/** Throws unless the organisation's credential stands for each of the identities. */
export function verifyKpwManagedProfileTargets(
  expectedIdentities: readonly { corpId: string; userId?: string }[],
  { organizations }: ManagedIdentityFacts,
  requestedProfile: string,
): void {
  for (const expectedIdentity of expectedIdentities) {
    const { corpId } = expectedIdentity;
    const facts = organizations.find((organization) => organization.corpId === corpId);
    const [userId, ...others] = facts?.userIds ?? [];
    if (userId === undefined || others.length > 0 || facts?.issue) {
      const reason = facts?.issue ?? 'managed_identity_missing';
      const details = { requestedProfile, expectedIdentity };
      throw new KpwProfilePrecheckError('KPW_PROFILE_IDENTITY_UNVERIFIED', reason, details);
    }
    // A profile without a user stands for whoever is signed in to the organisation.
    if (expectedIdentity.userId === undefined || userId === expectedIdentity.userId) continue;
    const actualManagedIdentity: KpwProfileIdentity = { corpId, userId };
    throw new KpwProfilePrecheckError(
      'KPW_PROFILE_IDENTITY_MISMATCH',
      'managed_identity_mismatch',
      { requestedProfile, expectedIdentity, actualManagedIdentity },
    );
  }
}

function requireUnique(matches: readonly KpwProfile[]): KpwProfile {
  const [profile, ...others] = matches;
  if (!profile) return failMetadata('profile_not_found');
  return others.length > 0 ? failMetadata('profile_ambiguous') : profile;
}

function failMetadata(reason: string): never {
  throw new KpwProfilePrecheckError('KPW_PROFILE_TARGET_UNRESOLVED', reason);
}
