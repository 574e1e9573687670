import { appendToolDescriptions } from '#main/lib/mcp/gateway/model-texts.ts';
import { generateLazyLoadSearchGuidance } from './lazy-search-guidance.ts';

/** Tells the model which services' tools load on demand, and how. Returns an empty text if there are none. */
export function buildLazyToolReminder(services: readonly string[]): string {
  if (services.length === 0) return '';
  return appendToolDescriptions(generateLazyLoadSearchGuidance(), services);
}
