import { delay } from '#shared/async/abort.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { type StoredData, withStoredDatabase } from './stored-data.ts';

const listApp = 'com.nuvikwork.follow-ups';
const otherApp = 'com.nuvikwork.expenses';
const saveTool = 'Follow-ups__save_follow_ups';

/** Keeps a list in an application, into which the agents write, and installs and removes another one. */
export class Applications implements Actor {
  readonly #deps: ActorDeps;
  /** Whether the other application has to be there. Undefined after a change whose outcome is unknown. */
  #hasOther: boolean | undefined = false;
  #changeCount = 0;
  #savedCount = 0;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async begin(): Promise<void> {
    while (!(await this.#listInstalled())) await delay(50);
    await this.#install(listApp);
    this.#deps.script.offer(saveTool, (step) => ({ items: [{ what: step }] }));
  }

  async use(signal: AbortSignal): Promise<void> {
    const { device, random } = this.#deps;
    while (!signal.aborted) {
      const installed = await this.#listInstalled();
      if (installed) {
        this.#verify(installed);
        const { launch } = installed.find(({ appId }) => appId === listApp)!;
        if (launch.status === 'ready') await device.rpc.apps.open.mutate({ appId: listApp });
        if (random.next() < 0.5) await this.#changeOther(installed);
      }
      await delay(random.between(50, 1500));
    }
  }

  async isDone(): Promise<boolean> {
    const installed = await this.#listInstalled();
    if (installed) this.#verify(installed);
    return installed !== undefined;
  }

  /** Throws unless the list has each item once that the application has confirmed to an agent. */
  check({ files, toolCalls }: StoredData): void {
    const saved = toolCalls
      .filter(({ name, output }) => name.endsWith(saveTool) && /"saved\W+1/.test(output))
      .map(({ input }) => (input as { items: [{ what: string }] }).items[0].what);
    this.#savedCount = saved.length;
    const file = files.find((name) => name.endsWith(`${listApp}/records.db`));
    const items = file === undefined ? [] : readItems(file);
    const lost = saved.filter((item) => !items.includes(item));
    const doubled = items.filter((item, index) => items.indexOf(item) !== index);
    if (lost.length + doubled.length > 0) {
      throw new Error(
        `The list of ${listApp} lacks "${lost.join()}" and doubles "${doubled.join()}"`,
      );
    }
  }

  describe(): string {
    return `${this.#savedCount} items in an application's list, ${this.#changeCount} changes of another one`;
  }

  /** Returns undefined until the application knows what is installed. */
  async #listInstalled(): Promise<readonly InstalledAppItem[] | undefined> {
    const { apps } = this.#deps.device.rpc;
    const { status, items } = await apps.listInstalled.query();
    if (status !== 'ready') return undefined;
    const damaged = await apps.listDamaged.query();
    if (damaged.length > 0) throw new Error(`Half installed: ${JSON.stringify(damaged)}`);
    return items;
  }

  #verify(installed: readonly InstalledAppItem[]): void {
    const ids = installed.map(({ appId }) => appId);
    const hasOther = ids.includes(otherApp);
    if (!ids.includes(listApp) || hasOther !== (this.#hasOther ?? hasOther)) {
      throw new Error(`The wrong applications are installed: ${ids.join(' ')}`);
    }
  }

  async #changeOther(installed: readonly InstalledAppItem[]): Promise<void> {
    const present = installed.find(({ appId }) => appId === otherApp);
    this.#hasOther = undefined;
    this.#changeCount += 1;
    if (!present) {
      this.#hasOther = (await this.#install(otherApp)) || undefined;
      return;
    }
    const { installationId, revision } = present;
    const { apps } = this.#deps.device.rpc;
    const request = { appId: otherApp, installationId, revision, removeData: true };
    const isRemoved = await this.#complete(() => apps.uninstall.mutate(request));
    this.#hasOther = isRemoved ? false : undefined;
  }

  async #install(appId: string): Promise<boolean> {
    const { apps } = this.#deps.device.rpc;
    const answer = await apps.queryRelease.query({ appId });
    if (answer.status !== 'available') return false;
    const { packageRef } = answer.release;
    return this.#complete(() => apps.install.mutate({ appId, packageRef }));
  }

  /** Returns whether the operation has succeeded. One that an accident has cut off from its window may still run. */
  async #complete(start: () => Promise<{ operationId: string }>): Promise<boolean> {
    try {
      const { operationId } = await start();
      for (;;) {
        const operation = await this.#deps.device.rpc.apps.getOperation.query({ operationId });
        if (operation?.state !== 'queued' && operation?.state !== 'running')
          return operation?.state === 'succeeded';
        await delay(50);
      }
    } catch (error) {
      if (errorMessage(error) !== 'app-busy') throw error;
      return false;
    }
  }
}

function readItems(file: string): string[] {
  return withStoredDatabase(file, (database) => {
    const find = database.prepare<[], string>(`SELECT value FROM records WHERE key = 'items'`);
    const items = JSON.parse(find.pluck().get() ?? '[]') as { what: string }[];
    return items.map(({ what }) => what);
  });
}
