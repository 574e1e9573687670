import * as z from 'zod';
import { campaignBarSchema } from '#shared/home/campaign-bar.ts';
import {
  dataImportNotificationSchema,
  featureTipCardSchema,
  mobileDownloadConfigSchema,
  type MobileDownloadConfig,
  modelActivityGuideSchema,
  type NoticePlace,
  onboardingGuideSchema,
  type OperationalNotice,
  pickLanguage,
  sidebarSurveyBannerSchema,
  toNotice,
} from '#shared/home/content.ts';
import { translate } from '#shared/locale/translate.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { defineContentEntry } from './content-entry.ts';

const DATA_IMPORT_NOTIFICATION_KEY = 'component:DataImportNotification';
const CAMPAIGN_BAR_KEY = 'component:CampaignBar';
const FEATURE_TIP_CARD_KEY = 'component:FeatureTipCard';
const MODEL_ACTIVITY_GUIDE_KEY = 'component:ModelActivityGuide';
const ONBOARDING_GUIDE_KEY = 'component:OnboardingGuide';
const SIDEBAR_SURVEY_BANNER_KEY = 'component:SidebarSurveyBanner';
const HOMEPAGE_RECOMMENDED_PROMPTS_KEY = 'component:HomepageRecommendedPrompts';
const MOBILE_DOWNLOAD_KEY = 'component:MobileDownload';

const dataImportNotification = defineContentEntry({
  key: DATA_IMPORT_NOTIFICATION_KEY,
  schema: dataImportNotificationSchema,
  messages: {
    cleared: 'Data import notification config cleared',
    invalid: 'Invalid data import notification config, dropping',
    updated: 'Data import notification config updated',
  },
  describe: ({ campaignId, enabled }) => ({ campaignId, enabled }),
});

export const campaignBar = defineContentEntry({
  key: CAMPAIGN_BAR_KEY,
  schema: campaignBarSchema,
  messages: {
    cleared: 'Campaign bar cleared (remote null)',
    invalid: 'Invalid campaign-bar value, dropping',
    updated: 'Campaign bar updated',
  },
  describe: ({ id, campaignId }) => ({ id, campaignId }),
});

const featureTipCard = defineContentEntry({
  key: FEATURE_TIP_CARD_KEY,
  schema: featureTipCardSchema,
  messages: {
    cleared: 'FeatureTipCard config cleared',
    invalid: 'Invalid FeatureTipCard config, dropping',
    updated: 'FeatureTipCard config updated',
  },
  describe: ({ placements }) => ({ placementCount: Object.keys(placements).length }),
});

const modelActivityGuide = defineContentEntry({
  key: MODEL_ACTIVITY_GUIDE_KEY,
  schema: modelActivityGuideSchema,
  messages: {
    cleared: 'ModelActivityGuide config cleared',
    invalid: 'Invalid ModelActivityGuide config, dropping',
    updated: 'ModelActivityGuide config updated',
  },
  describe: ({ modelName, enabled }) => ({ modelName, enabled }),
});

const onboardingGuide = defineContentEntry({
  key: ONBOARDING_GUIDE_KEY,
  schema: onboardingGuideSchema,
  messages: {
    cleared: 'OnboardingGuide config cleared',
    invalid: 'Invalid OnboardingGuide config, dropping',
    updated: 'OnboardingGuide config updated',
  },
  describe: ({ enable, data }) => ({ enabled: enable, guideId: data.guideId }),
});

const sidebarSurveyBanner = defineContentEntry({
  key: SIDEBAR_SURVEY_BANNER_KEY,
  schema: sidebarSurveyBannerSchema,
  messages: {
    cleared: 'SidebarSurveyBanner config cleared',
    invalid: 'Invalid SidebarSurveyBanner config, dropping',
    updated: 'SidebarSurveyBanner config updated',
  },
  describe: ({ id, enabled }) => ({ id, enabled }),
});

/** Only checked: the suggestions of the home page arrive in the client configuration. */
const homepageRecommendedPrompts = defineContentEntry({
  key: HOMEPAGE_RECOMMENDED_PROMPTS_KEY,
  schema: z.union([z.array(z.unknown()), z.looseObject({})]),
  messages: {
    cleared: 'HomepageRecommendedPrompts config cleared',
    invalid: 'Invalid HomepageRecommendedPrompts config, dropping',
    updated: 'HomepageRecommendedPrompts config updated',
  },
  describe: () => ({}),
});

const DEFAULT_MOBILE_DOWNLOAD_CONFIG: MobileDownloadConfig = { channels: [] };

const mobileDownload = defineContentEntry({
  key: MOBILE_DOWNLOAD_KEY,
  schema: mobileDownloadConfigSchema.transform(normalizeConfig),
  fallback: DEFAULT_MOBILE_DOWNLOAD_CONFIG,
  messages: {
    cleared: 'Mobile download config cleared by remote',
    invalid: 'Invalid mobile download config, falling back to default',
    updated: 'Mobile download config updated',
  },
  describe: ({ channels }) => ({ channelCount: channels.length }),
});

/** Keeps the first of several channels with the same address. */
function normalizeConfig({ channels }: MobileDownloadConfig): MobileDownloadConfig {
  return {
    channels: [
      ...new Map(channels.toReversed().map((one) => [one.url, one])).values(),
    ].toReversed(),
  };
}

export const noticeEntries = [
  dataImportNotification,
  campaignBar,
  featureTipCard,
  modelActivityGuide,
  onboardingGuide,
  sidebarSurveyBanner,
  homepageRecommendedPrompts,
  mobileDownload,
];

/** Returns what a place of the window announces now. Without a configuration, that is nothing. */
export function listNotices(place: NoticePlace, language: string): OperationalNotice[] {
  const show = (id: string, notice: Parameters<typeof toNotice>[1] | false | undefined | null) =>
    notice ? [toNotice(id, notice, language)] : [];
  const tip = place === 'sidebar' ? undefined : featureTipCard.get()?.placements[place];
  const tips = show(`tip:${tip?.id}`, tip);
  if (place === 'startup') return tips;
  if (place === 'sidebar') {
    const survey = sidebarSurveyBanner.get();
    return show(`survey:${survey?.id}`, survey?.enabled && survey);
  }
  const onboarding = onboardingGuide.get();
  const guide = modelActivityGuide.get();
  const dataImport = dataImportNotification.get();
  return [
    ...show(`onboarding:${onboarding?.data.guideId}`, onboarding?.enable && onboarding.data),
    ...tips,
    ...show(`model:${guide?.modelName}`, guide?.enabled && guide),
    ...show(`import:${dataImport?.campaignId}`, dataImport?.enabled && dataImport),
    ...describeMobileDownload(language),
  ];
}

function describeMobileDownload(language: string): OperationalNotice[] {
  const { channels } = mobileDownload.get() ?? DEFAULT_MOBILE_DOWNLOAD_CONFIG;
  const isShown = AppProfile.ui.isVisible('homepage', 'mobileAppDownload');
  if (!isShown || channels.length === 0) return [];
  const actions = channels.map(({ name, url }) => ({ label: pickLanguage(name, language)!, url }));
  const id = `mobile:${channels.map(({ url }) => url).join(' ')}`;
  return [{ id, title: translate(language, 'home.mobileDownload'), text: '', actions }];
}
