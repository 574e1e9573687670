import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Runs axe-core on what the page shows now, and fails the test on serious or critical violations. */
export async function expectAccessible(page: Page, screenName: string): Promise<void> {
  // Evaluated, because the page's content security policy blocks injected script tags.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  const violations = await page.evaluate(async () => {
    const { run } = (window as unknown as { axe: typeof axe }).axe;
    const rules = { 'label-content-name-mismatch': { enabled: true } };
    // Spinners never finish.
    const findFading = () =>
      document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations === 1);
    for (let attempt = 1; ; attempt++) {
      // One whose element was removed meanwhile may never finish.
      const timeLimit = new Promise((resolve) => setTimeout(resolve, 2000));
      const settled = Promise.allSettled(findFading().map(({ finished }) => finished));
      await Promise.race([settled, timeLimit]);
      const { violations } = await run({ rules, resultTypes: ['violations'] });
      const found = violations.filter(
        ({ impact }) => impact === 'serious' || impact === 'critical',
      );
      // Contrast is measured wrongly while something fades, such as one of several messages whose time is over.
      if (found.length === 0 || attempt === 10) return found;
    }
  });
  const problems = violations.flatMap(({ id, nodes }) =>
    nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
  );
  expect.soft(problems, `Accessibility of "${screenName}"`).toEqual([]);
}
