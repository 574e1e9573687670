import * as z from 'zod';
import {
  LEGACY_RECOMMENDED_PROMPTS_EXTRA_LANGUAGES,
  POLICY_ENTRIES,
} from '../manifest/policy-entries.ts';
import type { SchemaKit } from './kit.ts';
import { mediaCapabilityShape } from './media.ts';
import {
  buildConsultationSchema,
  buildProfileNavigationSchema,
  buildUserMenuItemSchema,
} from './navigation.ts';

/** Builds the schemas of the modules that configure the user interface. */
export function screenModules(kit: SchemaKit) {
  const { options, object, text, name, flag, strings, ids, integer } = kit;
  const { visibility, texts, sources, links } = kit;
  const enabledPolicy = options({ policy: options({ enabled: flag }) });
  const viewOverride = z.union([name, z.array(name).min(1), z.null()]);

  return {
    sidebar: () =>
      options({
        visibility,
        text: texts,
        order: strings,
        primaryOrder: strings,
        policy: options({
          officeAppsPosition: z.enum(POLICY_ENTRIES['sidebar.officeAppsPosition'].values),
          navigationIconImpl: text,
          navigationGroupChildImpl: text,
          systemViewOverridesEnabled: flag,
        }),
        navigation: buildProfileNavigationSchema(kit),
        systemViewOverrides: options({
          skills: viewOverride,
          connectors: viewOverride,
          plugins: viewOverride,
        }),
      }),
    global: () => options({ visibility }),
    voice: () =>
      options({ policy: options({ asrUserIdSource: text, nativeCaptureEnabled: flag }) }),
    usage: () =>
      options({
        visibility,
        policy: options({
          mode: z.enum(['default', 'redirect', 'embedded']),
          nativeDetailEnabled: flag,
          quotaCycleSource: text,
          billingSource: text,
          embeddedSize: object({ width: integer(1, 4096), height: integer(1, 4096) }),
          allowExternalLinks: flag,
        }),
        sources,
      }),
    homepage: () =>
      options({
        visibility,
        text: texts,
        sources,
        policy: options({
          recommendedPromptsSource: text,
          legacyRecommendedPromptsLanguages: z.array(
            z.enum(LEGACY_RECOMMENDED_PROMPTS_EXTRA_LANGUAGES),
          ),
          recommendedPromptsBatchSize: integer(1, 20),
          modelActivitySource: text,
          quickPrompts: options({ hideCategories: strings }),
          welcomeTextLocked: flag,
          sources: options({
            recommendedCasesRuleKey: text,
            quickPromptsRuleKey: text,
            featureSpotlightsRuleKey: text,
          }),
        }),
      }),
    notifications: () => enabledPolicy,
    sessions: () =>
      options({
        policy: options({
          namespace: text,
          newSessionMultiCliEnabled: flag,
          nonLocalSessionsEnabled: flag,
        }),
      }),
    personalAssistant: () => enabledPolicy,
    pages: () => enabledPolicy,
    selectiveMigration: () => options({ policy: options({ personalVersionEntryEnabled: flag }) }),
    chatInput: () =>
      options({
        text: texts,
        slashMenu: options({ sections: strings }),
        plusMenu: options({ profileSources: strings }),
      }),
    imageInput: () => options({ text: texts }),
    creditShortage: () => options({ visibility, text: texts, sources }),
    userMenu: () =>
      options({
        visibility,
        links,
        items: z.array(buildUserMenuItemSchema(kit)),
        policy: options({
          fixedLayout: flag,
          planImpl: text,
          adminConsoleSource: z.enum(POLICY_ENTRIES['userMenu.adminConsoleSource'].values),
        }),
      }),
    settings: () => options({ visibility }),
    artifactSpace: () => options({ visibility }),
    userProfile: () => options({ visibility, policy: options({ useAccountPlanLabel: flag }) }),
    dataImport: () => options({ visibility, policy: options({ forceEnabledSources: ids }) }),
    feedback: () =>
      options({
        consultation: buildConsultationSchema(kit),
        visibility,
        links,
        policy: options({ endpoint: text }),
        sources,
      }),
    mobile: () => options({ visibility, sources, text: texts }),
    i18n: () =>
      options({
        policy: options({ zhTWEnabled: flag, languages: options({ allowed: strings }) }),
      }),
    search: () =>
      options({
        policy: options({
          webSearch: options({ enabled: flag }),
          imageSearch: options({ enabled: flag }),
        }),
      }),
    mediaGeneration: () =>
      options({
        policy: options({
          image: mediaCapabilityShape(kit),
          video: mediaCapabilityShape(kit),
          music: mediaCapabilityShape(kit),
        }),
      }),
    text: () => options({ policy: options({ dynamicTextSource: text }) }),
  };
}
