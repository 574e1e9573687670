import { type BuiltinChannelId, CHANNEL_IDS } from './channels.ts';

/** Platforms that stay hidden unless the product profile releases them. */
export const ALWAYS_HIDDEN_IM_PLATFORMS: readonly BuiltinChannelId[] = ['wecom'];

/** The platforms that the product can offer. */
export const IM_ENTRY_PLATFORMS: readonly BuiltinChannelId[] = CHANNEL_IDS.filter(
  (id) => !ALWAYS_HIDDEN_IM_PLATFORMS.includes(id),
);

/** Platforms that need an open gate. */
export const REMOTE_GATED_IM_PLATFORMS: readonly BuiltinChannelId[] = ['msteams'];

/** Platforms of an organisation's own robot, with those that they replace. */
const organizationPlatforms: ReadonlyMap<BuiltinChannelId, BuiltinChannelId> = new Map([
  ['corp-tamblo', 'tamblo'],
]);

export interface HiddenPlatformRules {
  /** Whether the product profile has the platform at all. */
  isEnabled: (platform: string) => boolean;
  /** The platforms that the profile releases from being always hidden. */
  unhiddenPlatforms: readonly string[];
  /** Whether the user belongs to the organisation that makes the product. */
  isOwnOrganization: boolean;
  hasTambloBrand: boolean;
  /** Shows every platform that the profile has. */
  forceShowAll?: boolean;
  /** The gated platforms whose gate is open. */
  remoteVisiblePlatforms?: readonly string[];
}

/** Returns the platforms that an organisation's members do not see. */
export function getHiddenImPlatforms(rules: HiddenPlatformRules): Set<string> {
  const { isEnabled, unhiddenPlatforms, remoteVisiblePlatforms = [] } = rules;
  const hidden = new Set<string>(IM_ENTRY_PLATFORMS.filter((id) => !isEnabled(id)));
  if (rules.forceShowAll) return hidden;
  for (const id of ALWAYS_HIDDEN_IM_PLATFORMS) if (!unhiddenPlatforms.includes(id)) hidden.add(id);
  if (!rules.isOwnOrganization) hidden.add('dorpa');
  for (const [own, open] of organizationPlatforms) hidden.add(rules.hasTambloBrand ? open : own);
  for (const id of REMOTE_GATED_IM_PLATFORMS) {
    if (!remoteVisiblePlatforms.includes(id)) hidden.add(id);
  }
  return hidden;
}

export interface HiddenChannelRules extends HiddenPlatformRules {
  isCustomerProfile: boolean;
  /** Whether the profile's list of allowed channels holds the platform. */
  isAllowed: (platform: string) => boolean;
}

/** Returns the channels that pages must not offer. A customer's profile can narrow the organisation's choice. */
export function resolveHiddenImChannels(rules: HiddenChannelRules): Set<string> {
  const hidden = getHiddenImPlatforms(rules);
  if (!rules.isCustomerProfile) return hidden;
  for (const id of IM_ENTRY_PLATFORMS) if (!rules.isAllowed(id)) hidden.add(id);
  return hidden;
}
