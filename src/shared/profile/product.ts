import { buildValues } from '../build-values.ts';

export type LocaleGroup = 'default' | 'zhHans' | 'zhHant';

/** A text for each locale group. `default` applies to every group that has none. */
export type LocalizedText = { readonly default: string } & {
  readonly [Group in LocaleGroup]?: string;
};

export const PRODUCT_USER_DATA_DIR_BASE = 'ZevudAzevUD';

export const PRODUCT_DISPLAY_NAMES = buildValues.displayNames;

export const PRODUCT_DISPLAY_NAME = PRODUCT_DISPLAY_NAMES.default;

/** The display name in every language but Chinese. */
export const NON_CHINESE_DISPLAY_NAME = buildValues.nonChineseDisplayName || PRODUCT_DISPLAY_NAME;

export function resolveLocaleGroup(locale: string | undefined): LocaleGroup {
  const tag = normalizeLocale(locale ?? '');
  if (/^zh-(?:hant|tw|hk|mo)(?:-|$)/.test(tag)) return 'zhHant';
  return /^zh(?:-|$)/.test(tag) ? 'zhHans' : 'default';
}

/** Returns the product's name as users know it in the language. */
export function resolveProductDisplayName(locale: string | undefined): string {
  const group = resolveLocaleGroup(locale);
  return group === 'default' ? NON_CHINESE_DISPLAY_NAME : PRODUCT_DISPLAY_NAMES[group];
}

export function normalizeLocale(tag: string): string {
  return tag.trim().replaceAll('_', '-').toLowerCase();
}

export function resolveLocaleString(text: LocalizedText, language: string | undefined): string {
  return text[resolveLocaleGroup(language)] || text.default;
}

/** Returns the locales of this process, most preferred first. */
export function getRuntimeLocaleCandidates(): string[] {
  const { languages = [], language } = (globalThis.navigator ?? {}) as Partial<Navigator>;
  const formatting = Intl.DateTimeFormat().resolvedOptions().locale;
  return [...new Set([...languages, language ?? '', formatting].filter((tag) => tag !== ''))];
}

/** Returns the name that the operating system shows. It has no Latin fallback. */
export function getBundleDisplayName(locales: readonly string[] = []): string {
  return resolveLocaleString(PRODUCT_DISPLAY_NAMES, firstLocale(locales));
}

/** Returns the name that is shown inside the application. */
export function getLocalizedDisplayName(
  locales: readonly string[] = [],
  names: LocalizedText = PRODUCT_DISPLAY_NAMES,
  nonChineseName = names === PRODUCT_DISPLAY_NAMES ? NON_CHINESE_DISPLAY_NAME : names.default,
): string {
  const locale = firstLocale(locales);
  if (locale && resolveLocaleGroup(locale) === 'default') return nonChineseName || names.default;
  return resolveLocaleString(names, locale);
}

function firstLocale(locales: readonly string[]): string | undefined {
  const candidates = locales.length > 0 ? locales : getRuntimeLocaleCandidates();
  return candidates.find((tag) => tag.trim() !== '');
}
