import * as z from 'zod';
import { isPublicHttpsUrl } from '#shared/profile/urls.ts';

const id = z.string().min(1).max(200);
const text = z.string().min(1);
const publicUrl = z.string().refine(isPublicHttpsUrl, { error: 'Must be a public https URL' });

/** Builds the schema of content that the service writes in Chinese, in English or in both. */
function localized<Content extends z.ZodType>(content: Content) {
  return z
    .object({ zh: content.optional(), en: content.optional() })
    .refine((each) => each.zh !== undefined || each.en !== undefined, {
      error: 'At least one language is required',
    });
}

/** Returns the content in the user's language, or in the other one if there is only that. */
export function pickLanguage<Content>(
  { zh, en }: { zh?: Content; en?: Content },
  language: string,
): Content | undefined {
  return language.startsWith('zh') ? (zh ?? en) : (en ?? zh);
}

// Templates of scheduled tasks

const templateTexts = z.object({ title: text, prompt: text, scheduleLabel: z.string() });

const schedulePresetSchema = z.object({
  frequency: z.enum(['daily', 'weekdays', 'weekly', 'monthly']),
  time: z.string().regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/),
  /** Only a weekly template has them. Sunday is 0 or 7. */
  weekdays: z.array(z.int().min(0).max(7)).min(1).optional(),
});

export const cronPromptTemplatesSchema = z.object({
  schemaVersion: z.union([z.number(), z.string()]),
  items: z.array(
    z.object({
      id,
      order: z.number(),
      enabled: z.boolean(),
      content: z.object({ zh: templateTexts, en: templateTexts }),
      schedulePreset: schedulePresetSchema,
      /** True if the prompt speaks of "this folder". */
      needsFolder: z.boolean().optional(),
      /** True if the prompt asks for what only the web has. */
      needsWeb: z.boolean().optional(),
      iconUrl: z.string().optional(),
      videoUrl: z.string().optional(),
    }),
  ),
});

export type CronPromptTemplates = z.infer<typeof cronPromptTemplatesSchema>;

/** A template of a scheduled task, in the user's language. */
export interface ScheduleTemplate {
  id: string;
  title: string;
  prompt: string;
  scheduleLabel: string;
  schedulePreset: z.infer<typeof schedulePresetSchema>;
  needsFolder?: boolean;
  needsWeb?: boolean;
  /** A public https address, as that of the video. */
  iconUrl?: string;
  /** Shows what such a task does. */
  videoUrl?: string;
}

// Suggestions for new tasks

const suggestionSchema = z.object({
  id,
  content: localized(z.object({ title: text, prompt: text, summary: text.optional() })),
  /** True if the prompt speaks of "this folder". */
  needsFolder: z.boolean().default(false),
});

/** Prompts for everyday work, by subject. */
export const quickPromptsSchema = z.object({
  categories: z.array(z.object({ id, name: localized(text), items: z.array(suggestionSchema) })),
});

/** Further suggestions, without subjects. */
export const suggestionListSchema = z.object({ items: z.array(suggestionSchema) });

/** The suggestions of one subject, in the user's language. */
export type SuggestionGroup = {
  items: { id: string; title: string; prompt: string; summary?: string; needsFolder: boolean }[];
} & ({ id: string; name: string } | { id: 'cases' | 'spotlights'; name?: undefined });

/** A skill, connector or expert kit that the market features. */
export interface FeaturedItem {
  id: string;
  kind: 'skill' | 'connector' | 'expertKit';
  name: string;
  description: string;
  /** Its id in the market. */
  marketId: string;
}

// Notices

/** What a notice says. Its button opens a page in the browser, or puts a text into the message box. */
const noticeContentSchema = localized(
  z.object({
    title: text,
    text: z.string().default(''),
    action: z
      .object({ label: text, url: publicUrl.optional(), prompt: text.optional() })
      .optional(),
  }),
);

const noticeSchema = z.object({
  content: noticeContentSchema,
  imageSrc: publicUrl.optional(),
});

export const featureTipCardSchema = z.object({
  placements: z.partialRecord(z.enum(['startup', 'home']), noticeSchema.extend({ id })),
});

export const dataImportNotificationSchema = noticeSchema.extend({
  campaignId: id,
  enabled: z.boolean(),
});

export const modelActivityGuideSchema = noticeSchema.extend({
  modelName: id,
  enabled: z.boolean(),
});

export const onboardingGuideSchema = z.object({
  enable: z.boolean(),
  data: noticeSchema.extend({ guideId: id }),
});

export const sidebarSurveyBannerSchema = noticeSchema.extend({ id, enabled: z.boolean() });

export const mobileDownloadConfigSchema = z.object({
  channels: z.array(z.object({ name: localized(text), url: publicUrl })),
});

export type MobileDownloadConfig = z.infer<typeof mobileDownloadConfigSchema>;

export const extensionPages = ['skills', 'plugins', 'connectors'] as const;
export type ExtensionPage = (typeof extensionPages)[number];

export const extensionPageBannerValueSchema = z.object({
  items: z.array(noticeSchema.extend({ id })),
});

export type ExtensionPageBannerValue = z.infer<typeof extensionPageBannerValueSchema>;

/** A quiet offer or announcement, in the user's language. */
export interface OperationalNotice {
  /** Stays the same until there is something new to say, so that pages remember what the user has closed. */
  id: string;
  title: string;
  text: string;
  imageSrc?: string;
  actions: { label: string; url?: string; prompt?: string }[];
}

/** Returns what the notice says in the user's language. */
export function toNotice(
  noticeId: string,
  { content, imageSrc }: z.infer<typeof noticeSchema>,
  language: string,
): OperationalNotice {
  const { title = '', text: words = '', action } = pickLanguage(content, language) ?? {};
  return { id: noticeId, title, text: words, imageSrc, actions: action ? [action] : [] };
}

/** Where the window shows notices. */
export type NoticePlace = 'home' | 'sidebar' | 'startup';

// Activities

/** A page of the service that a slot of the window shows. */
export const activityManifestSchema = z.object({
  schemaVersion: z.literal(1),
  activityId: id,
  slotId: id,
  enabled: z.boolean(),
  renderMode: z.literal('page'),
  entry: publicUrl,
  version: text,
  priority: z.number(),
  permissions: z.array(z.string()).default([]),
  tokenScopes: z.array(z.string()).default([]),
  allowedOpenUrlOrigins: z.array(z.string()).default([]),
  allowedImageOrigins: z.array(z.string()).default([]),
  capabilities: z.object({ openUrl: publicUrl.optional() }).default({}),
  size: z.object({ height: z.int().min(40).max(480) }).optional(),
  frequency: z.object({ maxImpressions: z.int().positive() }).optional(),
  /** The name of the page for screen readers. */
  fallback: z.object({ title: localized(text) }),
});

export type ActivityManifest = z.infer<typeof activityManifestSchema>;

export const activitySlotConfigValueSchema = z.object({
  activities: z.array(
    z.looseObject({
      activityId: id,
      slotId: id,
      enabled: z.boolean(),
      priority: z.number(),
      version: z.string().optional(),
      channelUrl: publicUrl.optional(),
    }),
  ),
});

export type ActivityConfig = z.infer<typeof activitySlotConfigValueSchema>['activities'][number];

/** What the window needs to show an activity. Its HTML runs in a frame without scripts and network. */
export interface ShownActivity {
  id: string;
  title: string;
  html: string;
  height: number;
  openUrl?: string;
  maxImpressions?: number;
}
