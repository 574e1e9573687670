import { type IdentityType, type IndustryEdition, isBuiltInIndustryEdition } from './records.ts';

/** A built-in edition, and whether the identity may use it. */
export interface WorkbenchEntry {
  metadata: IndustryEdition;
  access: { isAllowed: boolean };
}

interface SelectionInput {
  availableEditions: readonly IndustryEdition[];
  workbenches: readonly WorkbenchEntry[];
  /** The edition that the server treats as effective. */
  defaultIndustryCode?: string;
  activeMode?: { code: string; defaultCode: string };
}

/** Returns the editions to offer, the built-in ones first, and the one that is selected. */
export function resolveIndustryEditionSelection(input: SelectionInput): {
  options: IndustryEdition[];
  selectedIndustryCode: string | null;
} {
  const { availableEditions, workbenches, defaultIndustryCode, activeMode } = input;
  const options: IndustryEdition[] = [];
  const seen = new Set<string>();
  for (const { metadata, access } of workbenches) {
    if (seen.has(metadata.industryCode)) continue;
    // A denied edition counts as seen, so that the server's catalogue cannot add it again.
    seen.add(metadata.industryCode);
    if (access.isAllowed) options.push(metadata);
  }
  const defaultCode = activeMode?.defaultCode;
  const isLocal =
    !defaultIndustryCode || defaultIndustryCode === defaultCode || seen.has(defaultIndustryCode);
  const wanted = activeMode && isLocal ? activeMode.code : defaultIndustryCode;
  for (const edition of availableEditions) {
    const code = edition.industryCode;
    if (code === defaultCode || seen.has(code) || isBuiltInIndustryEdition(code)) continue;
    seen.add(code);
    options.push(edition);
  }
  const selected = [wanted, activeMode?.code, defaultCode].find((code) =>
    options.some(({ industryCode }) => industryCode === code),
  );
  return { options, selectedIndustryCode: selected ?? null };
}

interface IdentityInput {
  industryCode: string;
  identities: readonly IdentityType[];
  preferences: { identityTypeIdsByIndustry: Record<string, string[]> } | undefined;
  useDefault?: boolean;
}

/** Returns the role to use in an edition, and whether the user still has to choose one. */
export function resolveIndustryEditionIdentity(input: IdentityInput) {
  const { industryCode, identities, preferences, useDefault = false } = input;
  const roles = preferences?.identityTypeIdsByIndustry ?? {};
  const savedId = Object.hasOwn(roles, industryCode) ? roles[industryCode]?.at(-1) : undefined;
  const defaults = identities.filter(({ isDefault }) => isDefault);
  const defaultIdentityTypeId = defaults.length === 1 ? defaults[0]?.identityTypeId : undefined;
  const saved = identities.find(({ identityTypeId }) => identityTypeId === savedId)?.identityTypeId;
  const selectedIdentityTypeId = useDefault
    ? (defaultIdentityTypeId ?? saved)
    : (saved ?? defaultIdentityTypeId);
  const knownState = savedId === undefined ? 'unselected' : 'saved';
  const isOpen = savedId === undefined || selectedIdentityTypeId === undefined;
  return {
    selectedIdentityTypeId,
    defaultIdentityTypeId,
    preferenceState: preferences ? knownState : 'unavailable',
    requiresSelection: identities.length > 0 && preferences !== undefined && isOpen,
  } as const;
}
