import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { resolveLocaleGroup } from '#shared/profile/product.ts';
import {
  prepareHomepageRecommendedPromptsModule,
  type RecommendedPrompts,
  recommendedPromptsClientConfigAdapter,
} from '../client-config/adapters/recommended-prompts.ts';
import { downloadMtConfig } from './mt-config.ts';

const defaultBatchSize = 5;

/** Maps "default", "zhHans" and "zhHant" to the prompts in that script. */
const documentSchema = z.record(z.string(), z.unknown());

/** Returns the prompts that the active mode, or else the server, suggests for a new task. A failure gives none. */
export async function listHomePrompts(language: string) {
  const { recommendedPromptsSource, recommendedPromptsBatchSize = defaultBatchSize } =
    AppProfile.effective?.homepage?.policy ?? {};
  const url = AppProfile.bizSource('homepage', 'recommendedPromptsJsonUrl');
  const prompts =
    recommendedPromptsSource === 'mtJson' && url
      ? await downloadPrompts(url, language)
      : recommendedPromptsClientConfigAdapter.get();
  return (prompts?.batches ?? [])
    .flatMap(({ items }) => items)
    .slice(0, recommendedPromptsBatchSize)
    .map(({ displayPrompt, actualPrompt }) => ({ title: displayPrompt, prompt: actualPrompt }));
}

async function downloadPrompts(url: string, language: string): Promise<RecommendedPrompts | null> {
  try {
    const text = await downloadMtConfig(url, getNetworkRuntime().getFetch());
    const document = documentSchema.parse(JSON.parse(text));
    const payload = document[resolveLocaleGroup(language)] ?? document.default;
    const prepared = prepareHomepageRecommendedPromptsModule(payload, 'mode');
    if (!prepared.ok) throw new Error(prepared.reason);
    return prepared.value;
  } catch (error) {
    const data = { error: errorMessage(error) };
    createCategoryLogger('AppModes').warn('Failed to fetch the suggested prompts of a mode', data);
    return null;
  }
}
