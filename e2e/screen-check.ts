import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { pageTexts } from '#shared/locale/page-texts.ts';
import { expectAccessible } from './accessibility.ts';
import type { Person } from './person.ts';

export const wide = { width: 1280, height: 800 };
export const narrow = { width: 480, height: 800 };

interface ScreenOptions {
  /** The page to check, if it is not the main window's. */
  page?: Page;
  /** Skips the narrow window, because a resize would close what is shown. */
  isPopup?: boolean;
}

/**
 * Returns a function that checks the current screen in both themes and in a narrow window. With
 * SCREENSHOTS=<folder>, it also saves a picture of each.
 */
export function expectScreenOf(person: Person) {
  return async (name: string, { page = person.page, isPopup }: ScreenOptions = {}) => {
    await page.getByRole('status', { name: 'Loading' }).waitFor({ state: 'hidden' });
    for (const colorScheme of ['dark', 'light'] as const) {
      await page.emulateMedia({ colorScheme });
      if (page === person.page) await page.locator(`html[data-theme=${colorScheme}]`).waitFor();
      await check(page, `${name}-${colorScheme}`);
    }
    if (isPopup) return;
    // Not by its role, because a dialog hides that.
    const sidebar = page.locator('nav[aria-label="Sidebar"]');
    const hasSidebar = await sidebar.isVisible();
    await page.setViewportSize(narrow);
    await check(page, `${name}-narrow`);
    await page.setViewportSize(wide);
    // When the sidebar returns, everything moves, also away from below the next click.
    if (hasSidebar) await sidebar.waitFor();
  };
}

async function check(page: Page, name: string): Promise<void> {
  await expectAccessible(page, name);
  // A text that has not loaded with its screen shows its key.
  const words = (await page.content()).match(/[\w-]+\.[\w.-]+/g) ?? [];
  expect(words.filter((word) => Object.hasOwn(pageTexts, word))).toEqual([]);
  const folder = process.env.SCREENSHOTS;
  if (!folder) return;
  await page.screenshot({ path: path.join(folder, `${name}.png`), animations: 'disabled' });
}
