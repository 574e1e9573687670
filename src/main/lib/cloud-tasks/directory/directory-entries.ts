import type { CloudDirectoryHead } from '#shared/cloud-tasks/directory.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import type { TaskPage } from './directory-provider.ts';

/** What the application itself knows of a task before the service reports it. */
export type ActivityHint = 'active' | 'idle' | 'unknown';

interface Activity {
  hint: ActivityHint;
  /** Whether a session is connected to the task. */
  connected: boolean;
  /** Since when no session is connected, or else when this became known. */
  at: number;
  sequence: number;
}

const maxEntries = 100;
const activeStatuses: readonly CloudTaskItem['status'][] = ['starting', 'running'];

/** What is known of the newest tasks, from the service and from the open sessions. */
export class DirectoryEntries {
  /** Tasks to ask for when they are not among the newest. */
  readonly tracked = new Set<string>();
  readonly #activities = new Map<string, Activity>();
  readonly #updated = new Map<string, CloudTaskItem>();
  readonly #removed = new Set<string>();
  #page: TaskPage | undefined;
  #sequence = 0;
  /** The last activity that was known before the list was read. */
  #readSequence = 0;

  get page(): TaskPage | undefined {
    return this.#page;
  }

  get sequence(): number {
    return this.#sequence;
  }

  get activities(): ReadonlyMap<string, Activity> {
    return this.#activities;
  }

  /** Takes what an open session says. Returns false if that was known. */
  observe(taskId: string, hint: ActivityHint, connected: boolean): boolean {
    const known = this.#activities.get(taskId);
    const isStillGone = known?.connected === false && !connected;
    const activity: Activity = {
      hint: !connected && hint === 'unknown' ? (known?.hint ?? hint) : hint,
      connected,
      at: isStillGone ? known.at : Date.now(),
      sequence: ++this.#sequence,
    };
    putLast(this.#activities, taskId, activity);
    if (hint === 'active') this.tracked.add(taskId);
    return known?.hint !== activity.hint || known.connected !== connected;
  }

  /** Takes a task that was read on its own. */
  put(task: CloudTaskItem): void {
    const { id } = task.ref;
    this.#removed.delete(id);
    const items = this.#page?.items ?? [];
    const index = items.findIndex(({ ref }) => ref.id === id);
    if (index >= 0) items[index] = task;
    else putLast(this.#updated, id, task);
  }

  /** Takes note that a task no longer exists. */
  remove(taskId: string): void {
    this.#forget(taskId);
    if (this.#page) this.#page.items = this.#page.items.filter(({ ref }) => ref.id !== taskId);
  }

  /** Returns the known tasks that are not on a new page. Unless it has further pages, these are gone. */
  findMissing(page: TaskPage, tracked: readonly string[]): string[] {
    const listed = new Set(page.items.map(({ ref }) => ref.id));
    const earlier = this.#page?.items.map(({ ref }) => ref.id) ?? [];
    const known = [...earlier, ...tracked, ...(page.hasMore ? [] : this.#updated.keys())];
    return [...new Set(known)].filter((id) => !listed.has(id));
  }

  /** Takes a new page, and those of the missing tasks that were found. `sequence` is that of the time before the read. */
  replace(
    page: TaskPage,
    { missing, found, sequence }: { missing: string[]; found: CloudTaskItem[]; sequence: number },
  ): void {
    for (const id of missing) this.#forget(id);
    for (const { ref } of page.items) {
      this.#updated.delete(ref.id);
      this.#removed.delete(ref.id);
    }
    for (const task of found) {
      putLast(this.#updated, task.ref.id, task);
      this.#removed.delete(task.ref.id);
      if (activeStatuses.includes(task.status)) this.tracked.add(task.ref.id);
    }
    this.#page = page;
    this.#readSequence = sequence;
  }

  /** Returns the tasks as windows show them. */
  read(): Pick<CloudDirectoryHead, 'items' | 'updated' | 'removedIds'> {
    trim(this.#updated);
    trim(this.#removed);
    return {
      items: (this.#page?.items ?? []).map((item) => this.#project(item)),
      updated: [...this.#updated.values()].map((item) => this.#project(item)),
      removedIds: [...this.#removed],
    };
  }

  clear(): void {
    for (const known of [this.#activities, this.tracked, this.#updated, this.#removed])
      known.clear();
    this.#page = undefined;
  }

  #forget(taskId: string): void {
    this.#updated.delete(taskId);
    this.#activities.delete(taskId);
    this.#removed.delete(taskId);
    this.#removed.add(taskId);
  }

  /** Shows a task as running from the moment in which the user has sent a message. */
  #project(item: CloudTaskItem): CloudTaskItem {
    const activity = this.#activities.get(item.ref.id);
    const isNewer = activity !== undefined && activity.sequence > this.#readSequence;
    const isWaiting = item.status === 'action_required' || activeStatuses.includes(item.status);
    return isNewer && activity.hint === 'active' && !isWaiting
      ? { ...item, status: 'running' }
      : item;
  }
}

function putLast<Key, Value>(entries: Map<Key, Value>, key: Key, value: Value): void {
  entries.delete(key);
  entries.set(key, value);
  trim(entries);
}

/** Drops the oldest entries. */
function trim(entries: Map<unknown, unknown> | Set<unknown>): void {
  for (const key of entries.keys()) {
    if (entries.size <= maxEntries) return;
    entries.delete(key);
  }
}
