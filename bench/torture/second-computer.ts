import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { addressMapFile } from '#services/local-backend/backend.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { delay } from '#shared/async/abort.ts';
import type { DirectoryContext } from '#shared/device-sync/directory.ts';
import { Device } from '../../e2e/device.ts';
import type { Actor, ActorDeps } from './actor.ts';

/** Shows the tasks of the computer that has the accidents on another one, which has none. */
export class SecondComputer implements Actor {
  readonly #deps: ActorDeps;
  readonly #laptop = new Device();
  #contextId: string | null = null;
  #missing: (string | null)[] = [];

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async begin(): Promise<void> {
    const { device: desk } = this.#deps;
    await desk.rpc.phone.setEnabled.mutate(true);
    // Under the desk's own path, the laptop's processes would count as the desk's.
    const addressMap = path.join(this.#laptop.home, 'address-map.json');
    symlinkSync(addressMapFile(desk.servicesFolder), addressMap);
    this.#laptop.variables = { [addressMapVariable]: addressMap };
    await this.#laptop.startApplication();
    const { auth, phone } = this.#laptop.rpc;
    const signInPage = await auth.startLogin.mutate();
    await Promise.all([auth.waitForLogin.mutate(), desk.chooseIdentity(signInPage)]);
    await phone.setEnabled.mutate(true);
  }

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      await this.#listShown();
      await delay(this.#deps.random.between(500, 3000));
    }
  }

  /** Returns whether the other computer shows the newest tasks under their present names. */
  async isDone(): Promise<boolean> {
    const tasks = await this.#deps.device.rpc.chats.listRecent.query({ limit: 100 });
    const shown = await this.#listShown();
    this.#missing = tasks.filter(({ id, name }) => shown.get(id) !== name).map(({ name }) => name);
    return this.#missing.length === 0;
  }

  check(): void {}

  describe(): string {
    const missing = this.#missing.map((name) => `“${name}”`).join(', ');
    return `another computer that shows these tasks${missing && `, except ${missing}`}`;
  }

  dispose = (): Promise<void> => this.#laptop.dispose();

  /** Returns the titles of the tasks by their ids. */
  async #listShown(): Promise<Map<string, string>> {
    const { desktopMetadata } = this.#laptop.rpc;
    // A new context begins when the user signs in, which happens once here.
    this.#contextId ??= await new Promise<DirectoryContext>((onData, onError) => {
      desktopMetadata.changes.subscribe(undefined, { onData, onError });
    }).then(({ contextId }) => contextId);
    if (this.#contextId === null) return new Map();
    const query = { kind: 'sessions', offset: 0, limit: 1000 } as const;
    const { tasks } = await desktopMetadata.page.query({ contextId: this.#contextId, query });
    return new Map(tasks.map(({ ref, title }) => [ref.id, title]));
  }
}
