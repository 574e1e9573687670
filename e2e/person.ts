import type { Locator, Page } from 'playwright-core';
import { Device } from './device.ts';

/** Somebody in front of the main window, who knows only what it shows. */
export class Person {
  readonly device = new Device();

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

  /** What is on the screen of the conversation. */
  async reads(): Promise<string> {
    return this.page.getByRole('list', { name: 'Messages' }).innerText();
  }

  /** Opens an entry of the account menu, such as "Settings". */
  async openFromAccountMenu(name: string): Promise<void> {
    await this.page.getByRole('button', { name: /^Account/ }).click();
    await this.page.getByRole('menuitem', { name }).click();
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
}
