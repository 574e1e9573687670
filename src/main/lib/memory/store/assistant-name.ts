import { AppProfile } from '#shared/profile/app-profile.ts';
import { getLocalizedDisplayName, type LocalizedText } from '#shared/profile/product.ts';

type Names = Partial<LocalizedText>;

interface Options {
  /** The preferred languages, best first. */
  locales?: readonly string[];
  identity?: { assistantName: Names; displayNames: Names };
}

/** Returns the assistant's name in the preferred language. A name that is given replaces the product's. */
export function composeAssistantProductName(
  nameOverride?: Names,
  { locales = [], identity = AppProfile.identity }: Options = {},
): string {
  const { assistantName, displayNames } = identity;
  const source = nameOverride ?? assistantName;
  const defaultName = first(source.default, assistantName.default, displayNames.default);
  const localized = (group: 'zhHans' | 'zhHant'): string =>
    first(source[group], source.default, assistantName[group], displayNames[group], defaultName);
  if (locales.length === 0) return defaultName;
  const names = { default: defaultName, zhHans: localized('zhHans'), zhHant: localized('zhHant') };
  return getLocalizedDisplayName(locales, names);
}

function first(...names: (string | undefined)[]): string {
  return names.map((name) => name?.trim() ?? '').find((name) => name !== '') ?? '';
}
