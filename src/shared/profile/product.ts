export type LocaleGroup = 'default' | 'zhHans' | 'zhHant';

/** A text for every group of languages; `default` serves all that have none of their own. */
export type LocalizedText = { readonly default: string } & {
  readonly [Group in LocaleGroup]?: string;
};

/** Names this product in stored data and towards servers, so it never changes. */
export const PRODUCT = 'zevudazevud';

export const PRODUCT_USER_DATA_DIR_BASE = 'ZevudAzevUD';

export const PRODUCT_DISPLAY_NAMES = {
  default: '努维办公',
  zhHans: '努维办公',
  zhHant: '努维办公',
} as const satisfies LocalizedText;

export const PRODUCT_DISPLAY_NAME = PRODUCT_DISPLAY_NAMES.default;

/** Used in every language that does not write Chinese. */
export const NON_CHINESE_DISPLAY_NAME = 'NuvikWork';

export function resolveLocaleGroup(locale: string | undefined): LocaleGroup {
  const tag = normalizeLocale(locale ?? '');
  if (/^zh-(?:hant|tw|hk|mo)(?:-|$)/.test(tag)) return 'zhHant';
  return /^zh(?:-|$)/.test(tag) ? 'zhHans' : 'default';
}

export function normalizeLocale(tag: string): string {
  return tag.trim().replaceAll('_', '-').toLowerCase();
}

export function resolveLocaleString(text: LocalizedText, language: string | undefined): string {
  return text[resolveLocaleGroup(language)] || text.default;
}

/** The languages of this process, the most wanted first. */
export function getRuntimeLocaleCandidates(): string[] {
  const { languages = [], language } = (globalThis.navigator ?? {}) as Partial<Navigator>;
  const formatting = Intl.DateTimeFormat().resolvedOptions().locale;
  return [...new Set([...languages, language, formatting].filter((tag) => tag !== undefined))];
}

/** The name that the operating system shows: the one the package was built with, in any language. */
export function getBundleDisplayName(locales: readonly string[] = []): string {
  return resolveLocaleString(PRODUCT_DISPLAY_NAMES, firstLocale(locales));
}

/** The name that people read inside the application. */
export function getLocalizedDisplayName(locales: readonly string[] = []): string {
  const locale = firstLocale(locales);
  if (locale && resolveLocaleGroup(locale) === 'default') return NON_CHINESE_DISPLAY_NAME;
  return resolveLocaleString(PRODUCT_DISPLAY_NAMES, locale);
}

function firstLocale(locales: readonly string[]): string | undefined {
  const candidates = locales.length > 0 ? locales : getRuntimeLocaleCandidates();
  return candidates.find((tag) => tag.trim() !== '');
}
