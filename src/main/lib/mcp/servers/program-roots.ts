import { setImmediate as nextTick } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Client } from '@modelcontextprotocol/client';
import { delay } from '#shared/async/abort.ts';

/** How long a call waits for the server to fetch changed roots. */
const refetchTimeoutMs = 500;

/**
 * Tells a local server which directories it may work in: its fixed ones, and the folders of the tasks that are
 * calling it. One server is shared by all tasks, so a task's folder is withdrawn when another task calls.
 */
export class ProgramRoots {
  readonly #client: Client;
  readonly #fixed: readonly string[];
  /** The number of running calls, by task folder. */
  readonly #taskFolders = new Map<string, number>();
  #hasAsked = false;
  #onAsked: (() => void) | undefined;
  #announcement = Promise.resolve();

  /** Call it before the client connects. */
  constructor(client: Client, fixed: readonly string[]) {
    this.#client = client;
    this.#fixed = fixed;
    client.registerCapabilities({ roots: { listChanged: true } });
    client.setRequestHandler('roots/list', () => {
      this.#hasAsked = true;
      this.#onAsked?.();
      const directories = new Set([...this.#fixed, ...this.#taskFolders.keys()]);
      return { roots: Array.from(directories, (each) => ({ uri: pathToFileURL(each).href })) };
    });
  }

  /** Runs `call` once the server has been told that `folder` is a root. */
  async withTaskFolder<Result>(folder: string, call: () => Promise<Result>): Promise<Result> {
    const folders = this.#taskFolders;
    const idle = [...folders.keys()].filter(
      (known) => known !== folder && folders.get(known) === 0,
    );
    const isChanged = idle.length > 0 || !folders.has(folder);
    for (const known of idle) folders.delete(known);
    folders.set(folder, (folders.get(folder) ?? 0) + 1);
    try {
      if (isChanged) this.#announcement = this.#announcement.then(() => this.#announce());
      await this.#announcement;
      return await call();
    } finally {
      folders.set(folder, folders.get(folder)! - 1);
    }
  }

  async #announce(): Promise<void> {
    // A server that has never asked will get the current roots when it does.
    if (!this.#hasAsked) return;
    const asked = new Promise<void>((resolve) => (this.#onAsked = resolve));
    // If the connection is gone, the call itself reports that.
    await this.#client.sendRootsListChanged().catch(() => {});
    await Promise.race([asked, delay(refetchTimeoutMs)]);
    // This lets the response go out before the call.
    await nextTick();
  }
}
