import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Runs axe-core on what the page shows now, and fails the test on serious or critical violations. */
export async function expectAccessible(page: Page, screenName: string): Promise<void> {
  // A message that begins to fade out during the check would seem too pale.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // Evaluated, because the page's content security policy blocks injected script tags.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  const violations = await page.evaluate(async () => {
    // Contrast is measured wrongly while something fades in. Spinners never finish.
    const fading = document
      .getAnimations()
      .filter(({ effect }) => effect?.getTiming().iterations === 1);
    // One whose element was removed meanwhile may never finish.
    const timeLimit = new Promise((resolve) => setTimeout(resolve, 2000));
    await Promise.race([Promise.allSettled(fading.map(({ finished }) => finished)), timeLimit]);
    const rules = { 'label-content-name-mismatch': { enabled: true } };
    return (await (window as unknown as { axe: typeof axe }).axe.run({ rules })).violations;
  });
  const problems = violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
    );
  expect.soft(problems, `Accessibility of "${screenName}"`).toEqual([]);
}
