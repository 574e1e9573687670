import type { DashboardContent } from './content.ts';

/** Returns what each refresh does, which the dashboard itself does not show. */
export function describeRefresh({
  recipe,
  script,
}: Partial<Pick<DashboardContent, 'recipe' | 'script'>> = {}): string {
  return [recipe, script && `⟨${script.name}⟩\n${script.text}`].filter(Boolean).join('\n\n');
}
