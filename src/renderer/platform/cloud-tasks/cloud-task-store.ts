import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudDirectoryHead, CloudFeedPage } from '#shared/cloud-tasks/directory.ts';
import type { CloudCapabilities, CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';

interface Handlers<Item> {
  onData: (item: Item) => void;
  onError: (error: unknown) => void;
}

type Follow<Item> = (handlers: Handlers<Item>) => { unsubscribe(): void };

interface Deps {
  followCapabilities: Follow<CloudCapabilities>;
  followHead: Follow<CloudDirectoryHead>;
  readPage: (request: Omit<CloudFeedPage, 'items' | 'hasMore'>) => Promise<CloudFeedPage>;
}

/** The tasks of one scope. A change makes a new object. */
export interface CloudTaskList {
  scope: CloudScope;
  tasks: readonly CloudTaskItem[];
}

const pageSize = 100;
/** The search of the sidebar is of no use in longer lists. */
const maxPages = 10;

/** Mirrors what windows know of tasks in the background, while somebody listens. */
export class CloudTaskStore {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #listenerCount = 0;
  #capabilitiesFeed: { unsubscribe(): void } | undefined;
  #headFeed: { unsubscribe(): void } | undefined;
  #capabilities: CloudCapabilities | undefined;
  #hasFailed = false;
  #list: CloudTaskList | undefined;
  #generation: number | undefined;
  /** What has arrived since the list was last read. It is newer than the pages that are being read. */
  #heads: CloudDirectoryHead[] = [];
  #reading: object | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly subscribe = (listener: () => void): Dispose => {
    const stop = this.#changed.on(listener);
    if (this.#listenerCount === 0) this.retry();
    this.#listenerCount += 1;
    return () => {
      stop();
      this.#listenerCount -= 1;
      if (this.#listenerCount === 0) this.#pause();
    };
  };

  /** Returns undefined until they are known. */
  readonly getCapabilities = (): CloudCapabilities | undefined => this.#capabilities;

  readonly hasFailed = (): boolean => this.#hasFailed;

  /** Returns undefined until the tasks have been read. */
  readonly getList = (): CloudTaskList | undefined => this.#list;

  /** Reads everything again. */
  retry(): void {
    this.#pause();
    this.#hasFailed = false;
    this.#capabilitiesFeed = this.#deps.followCapabilities({
      onData: (capabilities) => this.#receive(capabilities),
      onError: () => {
        this.#hasFailed = true;
        this.#changed.emit();
      },
    });
  }

  /** Reads the tasks again, because the user has changed one of them. */
  async refresh(): Promise<void> {
    const { ready, scope } = this.#capabilities ?? {};
    if (!ready || !scope) return;
    const reading = {};
    this.#reading = reading;
    this.#heads = [];
    try {
      const pages = await Promise.all([
        this.#readSection(scope, 'pinned'),
        this.#readSection(scope, 'recent'),
      ]);
      if (this.#reading !== reading) return;
      this.#reading = undefined;
      this.#set(scope, new Map(pages.flat().map((item) => [item.ref.id, item])));
      for (const head of this.#heads) this.#merge(head);
    } catch {
      // The feed has logged the failure. The next change of the directory reads the tasks again.
      if (this.#reading !== reading) return;
      this.#reading = undefined;
      this.#generation = undefined;
    }
  }

  #pause(): void {
    this.#capabilitiesFeed?.unsubscribe();
    this.#headFeed?.unsubscribe();
    this.#capabilitiesFeed = undefined;
    this.#headFeed = undefined;
    this.#generation = undefined;
    this.#reading = undefined;
  }

  #receive(capabilities: CloudCapabilities): void {
    const before = this.#capabilities;
    this.#capabilities = capabilities;
    this.#hasFailed = false;
    const isSame = sameCloudScope(before?.scope, capabilities.scope);
    // The tasks of another identity must not stay in sight.
    if (!isSame) this.#list = undefined;
    this.#changed.emit();
    if (!capabilities.ready || (isSame && this.#headFeed)) return;
    this.#headFeed?.unsubscribe();
    this.#generation = undefined;
    this.#headFeed = this.#deps.followHead({
      onData: (head) => this.#follow(head),
      // The next change of the context follows it again.
      onError: () => (this.#headFeed = undefined),
    });
  }

  #follow(head: CloudDirectoryHead): void {
    if (!sameCloudScope(head.scope, this.#capabilities?.scope)) return;
    if (head.directoryGeneration !== this.#generation) {
      this.#generation = head.directoryGeneration;
      void this.refresh();
    } else if (this.#reading) {
      this.#heads.push(head);
    } else {
      this.#merge(head);
    }
  }

  #merge({ scope, items, updated, removedIds }: CloudDirectoryHead): void {
    const tasks = new Map(this.#list?.tasks.map((item) => [item.ref.id, item]));
    for (const item of [...updated, ...items]) tasks.set(item.ref.id, item);
    for (const id of removedIds) tasks.delete(id);
    this.#set(scope, tasks);
  }

  #set(scope: CloudScope, tasks: ReadonlyMap<string, CloudTaskItem>): void {
    this.#list = { scope, tasks: [...tasks.values()] };
    this.#changed.emit();
  }

  async #readSection(scope: CloudScope, section: CloudFeedPage['section']) {
    const items: CloudTaskItem[] = [];
    for (let page = 0; page < maxPages; page += 1) {
      const request = { scope, section, offset: items.length, limit: pageSize };
      const { items: added, hasMore } = await this.#deps.readPage(request);
      items.push(...added);
      if (!hasMore || added.length === 0) break;
    }
    return items;
  }
}
