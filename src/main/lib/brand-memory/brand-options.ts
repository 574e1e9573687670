import * as z from 'zod';
import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { downloadMtConfig } from '#main/lib/remote-config/app-modes/mt-config.ts';
import { errorMessage } from '#shared/errors.ts';
import type { BrandOptions } from '#shared/brand-memory/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

const label = z.object({ zh: z.string().min(1).max(200), en: z.string().max(200).nullish() });
const labels = z.array(label).max(2000).default([]);
const optionsSchema = z.object({
  salesRegions: labels,
  publishPlatforms: labels,
  imageTypes: labels,
  videoTypes: labels,
});
const categoriesSchema = z.object({ items: labels });

/** Returns what the form with the brand's details suggests. Without lists in the profile, that is nothing. */
export async function readBrandOptions(
  findUrl = (name: string) => AppProfile.bizSource('brandDna', name),
  fetch: Parameters<typeof downloadMtConfig>[1] = getNetworkRuntime().getFetch(),
): Promise<BrandOptions> {
  const read = async <Lists>(name: string, schema: z.ZodType<Lists>): Promise<Lists> => {
    const url = findUrl(name);
    try {
      if (url) return schema.parse(JSON.parse(await downloadMtConfig(url, fetch)));
    } catch (error) {
      const log = createCategoryLogger('BrandMemory');
      log.warn('Failed to read the suggestions for a brand', { name, error: errorMessage(error) });
    }
    return schema.parse({});
  };
  const [options, { items }] = await Promise.all([
    read('optionsJsonUrl', optionsSchema),
    read('categoriesJsonUrl', categoriesSchema),
  ]);
  const language = currentLanguage.get();
  const inLanguage = (list: z.infer<typeof labels>): string[] =>
    list.map(({ zh, en }) => (language === 'zh' ? zh : en || zh));
  return {
    mainCategories: inLanguage(items),
    salesRegions: inLanguage(options.salesRegions),
    publishPlatforms: inLanguage(options.publishPlatforms),
    imageTypes: inLanguage(options.imageTypes),
    videoTypes: inLanguage(options.videoTypes),
  };
}
