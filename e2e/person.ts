import type { Locator, Page } from 'playwright-core';
import { vi } from 'vitest';
import { Device } from './device.ts';
import { retry } from './retry.ts';

/** Drives the main window as a user would, using only what it shows. */
export class Person {
  readonly device: Device;

  constructor(options?: ConstructorParameters<typeof Device>[0]) {
    this.device = new Device(options);
  }

  get page(): Page {
    return this.device.page;
  }

  get composer(): Locator {
    return this.page.getByRole('textbox', { name: 'Message' });
  }

  button(name: string | RegExp): Locator {
    return this.page.getByRole('button', { name, exact: true });
  }

  async sees(text: string | RegExp): Promise<void> {
    await this.page.getByText(text).last().waitFor();
  }

  /** Returns the visible text of the conversation. */
  async reads(): Promise<string> {
    return this.page.getByRole('list', { name: 'Messages' }).innerText();
  }

  /** Clicks a button that opens the sign-in page, and returns that page. */
  async openSignInPage(button = 'Sign in'): Promise<Page> {
    const context = this.page.context();
    const earlier = context.pages();
    const findPage = () =>
      context.pages().find((page) => !earlier.includes(page) && page.url().includes('/oauth2/'));
    await this.button(button).click();
    const page = await vi.waitUntil(findPage, { timeout: 60_000 });
    await page.getByRole('button', { name: /^Continue as/ }).waitFor();
    return page;
  }

  /** Opens an entry of the account menu, such as "Settings". */
  async openFromAccountMenu(name: string): Promise<void> {
    const attempt = { timeout: 5000 };
    const open = async (): Promise<void> => {
      await this.page.getByRole('button', { name: /^Account:/ }).click(attempt);
      await this.page.getByRole('menuitem', { name }).click(attempt);
    };
    // After a switch, the page that already names the new account is replaced, and an open menu with it.
    await retry(() => open().catch((error: unknown) => this.#closeMenu(error)));
  }

  /** Switches to another identity of the user. */
  async workAs(name: string | RegExp): Promise<void> {
    await this.openFromAccountMenu('Work as');
    await this.page.getByRole('menuitemcheckbox', { name }).click();
  }

  /** Opens a page of the settings, such as "Models". */
  async openSettings(name: string): Promise<void> {
    await this.openFromAccountMenu('Settings');
    const advanced = this.button('Advanced');
    await this.button(name).or(advanced).first().waitFor();
    if (!(await this.button(name).isVisible())) await advanced.click();
    await this.button(name).click();
  }

  /**
   * Opens a main view from the sidebar, or from the menu that holds those that do not fit there. Entries move between
   * the two until the feature flags have loaded, so a click that fails is repeated.
   */
  async openView(name: string): Promise<void> {
    if (['Connectors', 'Apps', 'Skills', 'Plugins'].includes(name)) {
      await this.openView('Add-ons');
      await this.page.getByLabel('Kind of add-on').getByText(name, { exact: true }).click();
      // Most journeys are about what is there, and not about the market, which comes first.
      if (name === 'Connectors') await this.page.getByRole('tab', { name: /^Installed/ }).click();
      return;
    }
    const attempt = { timeout: 2000 };
    const open = async (): Promise<void> => {
      if (await this.button(name).isVisible()) return this.button(name).click(attempt);
      await this.button('More').click(attempt);
      return this.page.getByRole('menuitem', { name, exact: true }).click(attempt);
    };
    await retry(open);
  }

  /** Shows an installed application beside the task that was open last. */
  async openBesideTask(app: string): Promise<void> {
    await this.openView('Apps');
    await this.page.getByRole('tab', { name: /^Installed/ }).click();
    await this.button(`More for ${app}`).click();
    await this.page.getByRole('menuitem', { name: 'Open beside the last task' }).click();
  }

  /** Chooses a setting of the message box. Its menu is in "+" while it has its usual value. */
  async choose(menu: string, entry: string | RegExp): Promise<void> {
    const shown = this.button(new RegExp(`^${menu}: `));
    const attempt = { timeout: 5000 };
    const open = async (): Promise<void> => {
      if (await shown.isVisible()) await shown.click(attempt);
      else {
        await this.button('Attach files and more').click(attempt);
        await this.page.getByRole('menuitem', { name: menu, exact: true }).click(attempt);
      }
      await this.page.getByRole('menuitemcheckbox', { name: entry }).click(attempt);
    };
    // On a busy computer, a submenu can close under the pointer before it has its place.
    await retry(() => open().catch((error: unknown) => this.#closeMenu(error)));
  }

  async #closeMenu(error: unknown): Promise<never> {
    await this.page.keyboard.press('Escape');
    throw error;
  }

  /** Opens the list of editions. Only another edition than the usual one is in the sidebar. */
  async openEditions(): Promise<void> {
    const shown = this.button(/^Edition: /);
    if (!(await shown.isVisible())) await this.openSettings('General');
    await shown.first().click();
  }

  /** Switches to another edition. The standard one is not named in the sidebar. */
  async chooseEdition(name: string, role?: string): Promise<void> {
    await this.openEditions();
    const menu = this.page.getByRole('menu');
    await menu.getByText(name, { exact: true }).click();
    if (role) await menu.getByText(role).click();
    const sidebar = this.page.getByRole('navigation', { name: 'Sidebar' });
    const shown = sidebar.getByRole('button', { name: /^Edition: / });
    if (name === 'Daily Work') await shown.waitFor({ state: 'detached' });
    else await shown.and(this.button(new RegExp(`^Edition: ${name}`))).waitFor();
  }

  /** Sends the traffic of the application through a proxy. */
  async chooseProxy(url: string): Promise<void> {
    await this.openSettings('Network');
    await this.page.getByRole('combobox', { name: 'Proxy' }).click();
    await this.page.getByRole('option', { name: 'Manual' }).click();
    await this.page.getByLabel('Address', { exact: true }).fill(url);
    await this.button('Save').click();
    await this.sees(`Connecting through ${url.replace(/\/\/.*@/, '//')}`);
  }

  async say(words: string): Promise<void> {
    await this.composer.fill(words);
    await this.page.keyboard.press('Enter');
  }

  async startTask(words: string): Promise<void> {
    // A failed turn can offer a second button with this name; the sidebar's comes first.
    await this.button('New task').first().click();
    await this.say(words);
  }

  /** Approves whatever the agent asks for until it has answered. */
  async approveUntil(answer: string): Promise<void> {
    const approve = this.button(/^Approve/).first();
    const done = this.page.getByRole('list', { name: 'Messages' }).getByText(answer);
    const isDone = async (): Promise<boolean> => {
      await approve.or(done).first().waitFor();
      // The button may be that of the request which has just been answered.
      if (await approve.isVisible()) await approve.click({ timeout: 2000 }).catch(() => {});
      return done.isVisible();
    };
    await vi.waitUntil(isDone, { timeout: 120_000 });
  }
}
