import * as z from 'zod';
import { isProactiveWorkEnabled } from '#main/lib/config/gates/catalogue.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { downloadMtConfig } from '#main/lib/remote-config/app-modes/mt-config.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type CronPromptTemplates,
  cronPromptTemplatesSchema,
  pickLanguage,
  type ScheduleTemplate,
} from '#shared/home/content.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { isPublicHttpsUrl } from '#shared/profile/urls.ts';
import { defineContentEntry } from './content-entry.ts';

const log = createCategoryLogger('OperationalContent');

const optionalText = z.string().nullish();

const mtConfigSchema = z.object({
  schemaVersion: z.union([z.number(), z.string()]),
  items: z.array(
    z.object({
      id: z.string(),
      order: z.number(),
      enabled: z.boolean(),
      title: z.string(),
      prompt: z.string(),
      scheduleLabel: z.string(),
      titleEn: optionalText,
      promptEn: optionalText,
      scheduleLabelEn: optionalText,
      frequency: z.string(),
      time: z.string(),
      weekdays: optionalText,
      needsFolder: z.boolean().nullish(),
      iconUrl: optionalText,
      videoUrl: optionalText,
    }),
  ),
});

/** Converts the document that an app mode names. Throws if any of its templates is invalid. */
export function parseCronPromptTemplatesMtConfig(document: unknown): CronPromptTemplates {
  const { schemaVersion, items } = mtConfigSchema.parse(document);
  if (new Set(items.map(({ id }) => id)).size < items.length) {
    throw new Error('Duplicate cron template ID');
  }
  return cronPromptTemplatesSchema.parse({
    schemaVersion,
    items: items.map(({ id, order, enabled, frequency, time, weekdays, ...item }) => {
      const { title, prompt, scheduleLabel, iconUrl, videoUrl } = item;
      const en = {
        title: item.titleEn || title,
        prompt: item.promptEn || prompt,
        scheduleLabel: item.scheduleLabelEn || scheduleLabel,
      };
      const isWeekly = frequency === 'weekly' && weekdays;
      return {
        id,
        order,
        enabled,
        content: { zh: { title, prompt, scheduleLabel }, en },
        schedulePreset: {
          frequency,
          time,
          ...(isWeekly && { weekdays: parseWeekdays(weekdays) }),
        },
        ...(item.needsFolder && { needsFolder: true }),
        ...(isPublicHttpsUrl(iconUrl) && { iconUrl }),
        ...(videoUrl && { videoUrl }),
      };
    }),
  });
}

/** An empty part, such as after a last comma, would otherwise be Sunday. */
function parseWeekdays(text: string): number[] {
  const days = text.split(',').map((day) => day.trim());
  return days.filter(Boolean).map(Number);
}

/** The templates of the modes that name no document of their own. */
export const cronPromptTemplatesEntry = defineContentEntry({
  key: 'component:CronPromptTemplates',
  schema: cronPromptTemplatesSchema,
  messages: {
    cleared: 'Cron prompt templates cleared',
    invalid: 'Invalid cron prompt templates, dropping',
    updated: 'Cron prompt templates updated',
  },
  describe: ({ items }) => ({ itemCount: items.length }),
});

/** Further templates, for accounts whose agents may begin work themselves. */
export const proactiveTaskTemplatesEntry = defineContentEntry({
  key: 'component:ProactiveTaskTemplates',
  schema: cronPromptTemplatesSchema,
  messages: {
    cleared: 'Proactive task templates cleared',
    invalid: 'Invalid proactive task templates, dropping',
    updated: 'Proactive task templates updated',
  },
  describe: ({ items }) => ({ itemCount: items.length }),
});

const maxAgeMs = 10 * 60_000;
let downloaded: { url: string; until: number; templates: Promise<CronPromptTemplates | null> };

/** Returns the templates of the current app mode, or null. A failed download is repeated with the next call. */
export async function readCronPromptTemplates(
  fetch = getNetworkRuntime().getFetch(),
): Promise<CronPromptTemplates | null> {
  const { promptTemplatesSource } = AppProfile.effective?.cron?.policy ?? {};
  const url = AppProfile.bizSource('cron', 'promptTemplatesJsonUrl');
  if (promptTemplatesSource !== 'mtJson' || !url) return cronPromptTemplatesEntry.get();
  if (downloaded?.url !== url || downloaded.until < Date.now()) {
    const templates = downloadMtConfig(url, fetch).then((text) =>
      parseCronPromptTemplatesMtConfig(JSON.parse(text)),
    );
    downloaded = { url, until: Date.now() + maxAgeMs, templates };
  }
  const current = downloaded;
  try {
    return await current.templates;
  } catch (error) {
    current.until = 0;
    log.warn('Failed to fetch the schedule templates of a mode', { error: errorMessage(error) });
    return null;
  }
}

/** Returns the templates to offer, in order and in the user's language. */
export async function listScheduleTemplates(language: string): Promise<ScheduleTemplate[]> {
  const proactive = isProactiveWorkEnabled() ? proactiveTaskTemplatesEntry.get() : null;
  return [await readCronPromptTemplates(), proactive].flatMap((templates, index) =>
    (templates?.items ?? [])
      .filter(({ enabled }) => enabled)
      .toSorted((a, b) => a.order - b.order)
      .map(({ id, content, schedulePreset, needsFolder, needsWeb, iconUrl, videoUrl }) => ({
        id: `${index}:${id}`,
        ...pickLanguage(content, language)!,
        schedulePreset,
        needsFolder,
        needsWeb,
        ...(isPublicHttpsUrl(iconUrl) && { iconUrl }),
        ...(isPublicHttpsUrl(videoUrl) && { videoUrl }),
      })),
  );
}
