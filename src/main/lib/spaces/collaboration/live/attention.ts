import * as z from 'zod';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import type { ConversationAddress } from '../conversation/conversation-reader.ts';

/** Up to which revision the user has seen each conversation on this computer. */
const seenRevisionsSetting = defineSetting({
  key: 'internal:spaceSeenRevisions',
  schema: z.record(z.string(), z.int()),
  default: {},
  scope: 'identity',
});

type ReadWindow = Pick<ShellWindow, 'isFocused'>;
type Revisions = Map<string, number>;

const saveDelayMs = 5000;

interface Deps {
  /** Returns the current revision of a conversation. */
  readRevision: (address: ConversationAddress, signal?: AbortSignal) => Promise<number>;
  /** Runs the work in the identity's scope. */
  run: <Result>(work: () => Result) => Result;
}

/** Knows which conversations have news that the user has not seen. */
export class Attention {
  readonly #deps: Deps;
  readonly #latest = new Map<string, ConversationAddress & { revision: number }>();
  readonly #seen: Revisions;
  /** What each window shows. It counts as seen while the window has the focus. */
  readonly #shown = new WeakMap<ReadWindow, Revisions>();
  #saving: NodeJS.Timeout | undefined;
  #isComplete = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#seen = new Map(Object.entries(deps.run(() => getSetting(seenRevisionsSetting))));
  }

  /** False if there may be news of which nobody has told this computer. */
  get isComplete(): boolean {
    return this.#isComplete;
  }

  /** Notes that news may have been missed. */
  noteGap(): void {
    this.#isComplete = false;
  }

  listUnread(): ConversationAddress[] {
    return [...this.#latest.values()]
      .filter(({ conversationId, revision }) => revision > (this.#seen.get(conversationId) ?? 0))
      .map(({ spaceId, conversationId }) => ({ spaceId, conversationId }));
  }

  noteChange(change: ConversationAddress & { revision: number }): void {
    const { conversationId, revision } = change;
    if (revision > (this.#latest.get(conversationId)?.revision ?? 0))
      this.#latest.set(conversationId, change);
  }

  /** Returns whether the conversation was unread until now. */
  noteRead(window: ReadWindow, address: ConversationAddress, revision: number): boolean {
    this.noteChange({ ...address, revision });
    const shown = this.#shown.get(window) ?? new Map<string, number>();
    this.#shown.set(window, shown.set(address.conversationId, revision));
    return window.isFocused && this.noteFocus(window);
  }

  /** Does the same for everything that the window shows. */
  noteFocus(window: ReadWindow): boolean {
    return this.#markSeen(this.#shown.get(window) ?? new Map());
  }

  /** Finds the news in all conversations. One that cannot be read counts as unchanged. */
  async reconcile(
    conversations: readonly ConversationAddress[],
    signal?: AbortSignal,
  ): Promise<void> {
    this.#isComplete = true;
    const first: Revisions = new Map();
    await mapWithConcurrency(conversations, 4, async (address) => {
      const revision = await this.#deps.readRevision(address, signal).catch(() => undefined);
      if (revision === undefined) return;
      this.noteChange({ ...address, revision });
      // A conversation that is new on this computer has no news yet.
      if (!this.#seen.has(address.conversationId)) first.set(address.conversationId, revision);
    });
    if (signal?.aborted) this.noteGap();
    this.#markSeen(first);
  }

  dispose(): void {
    if (!this.#saving) return;
    clearTimeout(this.#saving);
    this.#save();
  }

  #markSeen(revisions: Revisions): boolean {
    const news = [...revisions].filter(([id, revision]) => revision > (this.#seen.get(id) ?? -1));
    if (news.length === 0) return false;
    const before = this.listUnread().length;
    for (const [id, revision] of news) this.#seen.set(id, revision);
    // An answer that is being written raises the revision several times a second.
    this.#saving ??= setTimeout(() => this.#save(), saveDelayMs).unref();
    return this.listUnread().length !== before;
  }

  #save(): void {
    this.#saving = undefined;
    try {
      this.#deps.run(() => setSetting(seenRevisionsSetting, Object.fromEntries(this.#seen)));
    } catch {
      // A paused identity cannot write. The next change saves this one, too.
    }
  }
}
