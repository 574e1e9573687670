import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { FrameLocator, Locator } from 'playwright-core';
import type { Person } from './person.ts';

/** Puts files into the folder of the open task, and opens them from the panel as a user would. */
export class TaskFiles {
  readonly #person: Person;

  constructor(person: Person) {
    this.#person = person;
  }

  get panel(): Locator {
    return this.#person.page.getByRole('tabpanel');
  }

  get frame(): FrameLocator {
    return this.panel.frameLocator('iframe');
  }

  async write(name: string, content: string | Uint8Array): Promise<void> {
    const folder = await this.#person.button(/^Open .*folder/).getAttribute('title');
    const file = path.join(folder!, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }

  /** Shows the tree, and returns the item with this name once it is listed. */
  async find(name: string): Promise<Locator> {
    const { page } = this.#person;
    if (await this.#person.button('Show the task’s files').count()) {
      await this.#person.button('Show the task’s files').click();
    }
    await page.getByRole('tab', { name: 'Files', exact: true }).click();
    const item = page.getByRole('treeitem', { name, exact: true });
    await item.waitFor();
    return item;
  }

  async open(name: string, content?: string | Uint8Array): Promise<void> {
    if (content !== undefined) await this.write(name, content);
    await (await this.find(name)).click();
    await this.#person.page.getByRole('tab', { name, selected: true }).waitFor();
  }
}
