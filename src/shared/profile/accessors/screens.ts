import { CHAT_INPUT_MENUS } from '../manifest/feature-defaults.ts';
import { POLICY_ENTRIES, policyDefault } from '../manifest/policy-entries.ts';
import { isOfficialProfileDistribution } from '../profile-distribution.ts';
import type { ProfileState } from '../profile-state.ts';
import { resolveLocaleGroup } from '../product.ts';
import { resolveProfileConsultation } from '../navigation.ts';
import type { ProfileRuntime } from '../runtime-schema.ts';
import { isHttpsUrl, isHttpUrl } from '../urls.ts';

type Module = keyof ProfileRuntime;
type ScreenModule = 'global' | 'homepage' | 'settings' | 'sidebar' | 'usage' | 'userProfile';
type Concern = 'visibility' | 'text' | 'sources' | 'links';
type SystemViewOverrides = NonNullable<
  NonNullable<ProfileRuntime['sidebar']>['systemViewOverrides']
>;
type EntryState = { visible?: boolean; enabled?: boolean };

const none: readonly never[] = Object.freeze([]);
const noOverrides: SystemViewOverrides = Object.freeze({});
const defaultUsage = Object.freeze({ mode: 'default' as const });

/** Builds the accessors for the user interface. Each returns its default until the profile is ready. */
export function screenAccessors(profile: ProfileState) {
  const concern = (module: Module, name: Concern, key: string): unknown =>
    (
      profile.effective?.[module] as Partial<Record<Concern, Record<string, unknown>>> | undefined
    )?.[name]?.[key];
  const entry = (module: Module, key: string): EntryState | undefined =>
    concern(module, 'visibility', key) as EntryState | undefined;

  /** Returns a configured text, or undefined if the caller should use its own translation. */
  const text = (module: Module, key: string): string | undefined =>
    concern(module, 'text', key) as string | undefined;

  /** Returns a configured URL or source name, or undefined if the caller should use its default. */
  const bizSource = (module: Module, key: string): string | undefined =>
    concern(module, 'sources', key) as string | undefined;

  /** Returns the configured URL, false if the entry is hidden, or undefined for the default target. */
  const link = (module: Module, key: string): string | false | undefined => {
    const value = concern(module, 'links', key);
    if (value === false) return false;
    return typeof value === 'string' && isHttpUrl(value) ? value : undefined;
  };

  const ui = {
    isVisible: (module: Module, key: string): boolean => entry(module, key)?.visible ?? true,
    isEnabled: (module: Module, key: string): boolean => entry(module, key)?.enabled ?? true,
    /** Returns true only if the profile shows the entry explicitly. */
    isVisibleOptIn: (module: Module, key: string): boolean => entry(module, key)?.visible === true,
    listHidden: (module: ScreenModule): string[] =>
      Object.keys(profile.effective?.[module]?.visibility ?? {}).filter(
        (key) => !ui.isVisible(module, key),
      ),
  };

  const homepageText = (name: 'greeting' | 'prompt', language: string): string | undefined => {
    const group = resolveLocaleGroup(language);
    const suffix = group === 'default' ? 'Default' : group === 'zhHans' ? 'ZhHans' : 'ZhHant';
    return text('homepage', name + suffix) ?? text('homepage', `${name}Default`);
  };

  return {
    text,
    bizSource,
    ui,

    sidebar: {
      order: (): readonly string[] => profile.effective?.sidebar?.order ?? none,
      primaryOrder: (): readonly string[] => profile.effective?.sidebar?.primaryOrder ?? none,
      navigation: () => profile.effective?.sidebar?.navigation,
      systemViewOverridesEnabled: (): boolean =>
        profile.effective?.sidebar?.policy?.systemViewOverridesEnabled === true,
      systemViewOverrides: () => profile.effective?.sidebar?.systemViewOverrides ?? noOverrides,
      isTabVisible: (tabId: string, defaultVisible = true): boolean =>
        entry('sidebar', tabId)?.visible ?? defaultVisible,
      isSectionVisible: (sectionId: string): boolean => ui.isVisibleOptIn('sidebar', sectionId),
    },

    homepage: {
      welcome: (context: 'withProject' | 'withoutProject', language?: string) =>
        welcomeTemplate(text, context, language),
      greeting: (language: string) => homepageText('greeting', language),
      prompt: (language: string) => homepageText('prompt', language),
    },

    pages: {
      /** Returns whether web pages can be published. The sidebar entry has its own switch. */
      isEnabled: (): boolean =>
        profile.effective?.pages?.policy?.enabled ?? ui.isVisible('sidebar', 'pages'),
    },

    chatInput: {
      slashSections: (): readonly string[] =>
        profile.effective?.chatInput?.slashMenu?.sections ?? CHAT_INPUT_MENUS.slashSections.default,
      plusProfileSources: (): readonly string[] =>
        profile.effective?.chatInput?.plusMenu?.profileSources ??
        CHAT_INPUT_MENUS.plusProfileSources.default,
      copy: (state: 'normal' | 'generating', language: string) =>
        text('chatInput', state + chineseOrEnglish(language)),
    },

    userMenu: {
      items: () => profile.effective?.userMenu?.items,
      usesFixedLayout: (): boolean => profile.effective?.userMenu?.policy?.fixedLayout ?? false,
      adminConsoleSource() {
        const entry = POLICY_ENTRIES['userMenu.adminConsoleSource'];
        const isOfficial = profile.packaged && isOfficialProfileDistribution(profile.packaged);
        const fallback = isOfficial ? entry.officialDefaultValue : entry.defaultValue;
        return profile.effective?.userMenu?.policy?.adminConsoleSource ?? fallback;
      },
      link: (key: string) => link('userMenu', key),
    },

    feedback: {
      /** Returns whether the product takes feedback. Only one that was made for a customer can hide it. */
      isOffered(): boolean {
        const isOfficial = profile.packaged && isOfficialProfileDistribution(profile.packaged);
        return isOfficial || ui.isVisible('global', 'feedback');
      },
      link: (key: string) => link('feedback', key),
      /** Returns the consultation card, localised if a language is given. */
      consultation(language?: string) {
        const card = profile.effective?.feedback?.consultation;
        return card && language
          ? resolveProfileConsultation(card, resolveLocaleGroup(language))
          : card;
      },
    },

    dataImport: {
      isSourceForceEnabled: (sourceId: string): boolean =>
        profile.effective?.dataImport?.policy?.forceEnabledSources?.includes(sourceId) ?? false,
      isSourceVisible: (sourceId: string): boolean => ui.isVisible('dataImport', sourceId),
    },

    selectiveMigration: {
      /**
       * Returns whether the migration entry is shown. Organisations always get it; an unknown plan counts as
       * personal.
       */
      isEntryEnabledForPersonalVersion: (isPersonalVersion: boolean | undefined): boolean =>
        isPersonalVersion === false ||
        (profile.effective?.selectiveMigration?.policy?.personalVersionEntryEnabled ??
          policyDefault('selectiveMigration.personalVersionEntryEnabled')),
    },

    content: {
      isSkillAnnouncementEnabled: (): boolean =>
        profile.effective?.content?.policy?.skillAnnouncementEnabled !== false,
      isReleaseNoteEnabled: (): boolean =>
        profile.effective?.content?.policy?.releaseNoteEnabled !== false,
    },

    creditUsage: {
      nativeDetailEnabled: (): boolean =>
        profile.effective?.usage?.policy?.nativeDetailEnabled ??
        policyDefault('usage.nativeDetailEnabled'),
      /** Returns how credit usage opens: in the built-in panel, an embedded page or the browser. */
      resolve() {
        const {
          mode = 'default',
          allowExternalLinks,
          embeddedSize,
        } = profile.effective?.usage?.policy ?? {};
        const url = bizSource('usage', 'url');
        if (mode === 'default' || !url || !isHttpUrl(url)) return defaultUsage;
        if (mode === 'redirect') return { mode, url };
        return {
          mode,
          url,
          ...(allowExternalLinks && { allowExternalLinks }),
          ...(embeddedSize && { embeddedSize }),
        };
      },
    },

    creditShortage: {
      /** Returns the card that an organisation shows instead of the usual error when its credit is used up. */
      resolve(language: string) {
        const suffix = chineseOrEnglish(language);
        const title = text('creditShortage', `title${suffix}`);
        const description = text('creditShortage', `description${suffix}`);
        if (!ui.isVisibleOptIn('creditShortage', 'card') || !title || !description)
          return undefined;
        const name = text('creditShortage', `actionName${suffix}`);
        const url = bizSource('creditShortage', 'actionUrl');
        const hasAction =
          ui.isVisibleOptIn('creditShortage', 'action') &&
          name !== undefined &&
          url &&
          isHttpsUrl(url);
        return { title, description, action: hasAction ? { name, url } : undefined };
      },
    },

    imageInput: {
      resolveTooLarge(language: string) {
        const isTraditional = language === 'zh-TW' || language === 'zh-HK';
        const suffix = isTraditional ? 'ZhTW' : language.startsWith('zh') ? 'ZhCN' : 'En';
        return {
          title: text('imageInput', `tooLargeTitle${suffix}`) || undefined,
          message: text('imageInput', `tooLargeMessage${suffix}`) || undefined,
        };
      },
    },
  };
}

function chineseOrEnglish(language: string): 'ZhCN' | 'En' {
  return language.toLowerCase().startsWith('zh') ? 'ZhCN' : 'En';
}

function welcomeTemplate(
  text: (module: 'homepage', key: string) => string | undefined,
  context: 'withProject' | 'withoutProject',
  language: string | undefined,
): string | undefined {
  const group = resolveLocaleGroup(language);
  const suffixes = {
    zhHant: ['ZhTW', 'ZhCN', 'En'],
    zhHans: ['ZhCN', 'En'],
    default: ['En', 'ZhCN'],
  }[group];
  // Older profiles have only the plain "welcome" keys.
  const prefixes =
    context === 'withProject' ? ['welcomeWithProject', 'welcome'] : ['welcomeWithoutProject'];
  const keys = prefixes.flatMap((prefix) => suffixes.map((suffix) => prefix + suffix));
  return keys.map((key) => text('homepage', key)).find((template) => template !== undefined);
}
