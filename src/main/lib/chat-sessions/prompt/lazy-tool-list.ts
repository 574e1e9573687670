import { appendToolDescriptions } from '#main/lib/mcp/gateway/model-texts.ts';
import { generateLazyLoadSearchGuidance } from './lazy-search-guidance.ts';

/** Tells the model which connector tools load on demand, and how. Returns an empty text if there are none. */
export function buildLazyToolReminder(names: readonly string[]): string {
  if (names.length === 0) return '';
  const text = `${generateLazyLoadSearchGuidance()} Connector tools are available this way.`;
  return appendToolDescriptions(text, names);
}
