import * as z from 'zod/mini';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { KeptText } from '#shared/chats/kept-texts.ts';
import { parseJson } from '#shared/json.ts';
import type { PageSession } from '../identity/page-session.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import { readEarlierDrafts, removeEarlierDrafts } from './earlier-drafts.ts';

// Holds what the user has typed, because reads must be synchronous. The main process keeps it, encrypted, so that
// it outlasts the window and a crash. Without a connection, values last only as long as the page.

const log = createPageLogger('PrivateStorage');
/** The longest time for which only the page knows what was typed. */
const saveInterval = 1000;

const values = new Map<string, unknown>();
const changes = new Emitter();
/** The names that the main process does not have in their latest version, with their conversation. */
const unsaved = new Map<string, string | undefined>();
let save: ((texts: KeptText[]) => Promise<void>) | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let lastSave = 0;
let owner: string | undefined;

/** Fires after each change, also by another window. */
export const onPrivateChanged = changes.on;

/** Returns whether the stored values belong to the identity. Late writes of an earlier one must not reach them. */
export function isPrivateStorageOf(identityKey: string): boolean {
  return owner === undefined || owner === identityKey;
}

/** Returns a stored value, unchecked, as the same object until it changes. */
export function peekPrivate(name: string): unknown {
  return values.get(name);
}

/** Reads a value. One that fails its schema counts as absent. */
export function readPrivate<Value>(
  name: string,
  schema: z.core.$ZodType<Value>,
): Value | undefined {
  return z.safeParse(schema, values.get(name)).data;
}

/** Stores a value. Undefined removes it. A value of a conversation is deleted together with that. */
export function writePrivate(name: string, value: unknown, subChatId?: string): void {
  if (value === undefined && !values.has(name)) return;
  if (value === undefined) values.delete(name);
  else values.set(name, value);
  unsaved.set(name, subChatId);
  changes.emit();
  // The first key is stored at once: it holds back a queued message that is being corrected.
  timer ??= setTimeout(savePrivate, Math.max(0, lastSave + saveInterval - Date.now()));
}

/** Removes every value whose name starts with `prefix`. */
export function forgetPrivate(prefix: string): void {
  const names = [...values.keys()].filter((name) => name.startsWith(prefix));
  for (const name of names) writePrivate(name, undefined);
}

/** Hands over what was typed since the last time. */
export function savePrivate(): void {
  clearTimeout(timer);
  timer = undefined;
  if (!save || unsaved.size === 0) return;
  lastSave = Date.now();
  const batch = [...unsaved];
  const writer = owner;
  unsaved.clear();
  const texts = batch.map(([name, subChatId]) => {
    const value = values.has(name) ? JSON.stringify(values.get(name)) : null;
    return { name, value, subChatId };
  });
  save(texts).catch((error: unknown) => {
    log.warn('Failed to save what was typed', { error: String(error) });
    // The values are now those of another user, who may have texts of the same names.
    if (owner !== writer) return;
    // The next attempt follows with the next change.
    for (const [name, subChatId] of batch) if (!unsaved.has(name)) unsaved.set(name, subChatId);
  });
}

/** Loads the identity's values, and follows and saves their changes until the returned function is called. */
export async function openPrivateStorage({ scope, rpc }: PageSession): Promise<Dispose> {
  if (owner !== scope.identityKey) {
    values.clear();
    unsaved.clear();
    owner = scope.identityKey;
  }
  const ends = new AbortController();
  await new Promise<void>((resolve) => {
    const subscription = rpc.drafts.followTexts.subscribe(undefined, {
      onData(texts) {
        receive(texts);
        resolve();
      },
      onError(error) {
        log.warn('Failed to load what was typed', { error: String(error) });
        resolve();
      },
    });
    ends.signal.addEventListener('abort', () => subscription.unsubscribe());
  });
  const saveTexts = (texts: KeptText[]): Promise<void> => rpc.drafts.saveTexts.mutate(texts);
  await takeOverEarlierDrafts({ scope, rpc }, saveTexts).catch((error: unknown) =>
    log.warn('Failed to take over earlier drafts', { error: String(error) }),
  );
  save = saveTexts;
  savePrivate();
  // The timer could come too late for a window that closes.
  for (const event of ['pagehide', 'focusout', 'blur']) {
    window.addEventListener(event, savePrivate, { signal: ends.signal });
  }
  return () => {
    savePrivate();
    ends.abort();
    // After a quick change back, a newer connection has already replaced this one.
    if (save === saveTexts) save = undefined;
  };
}

async function takeOverEarlierDrafts(
  { scope, rpc }: Pick<PageSession, 'scope' | 'rpc'>,
  saveTexts: NonNullable<typeof save>,
): Promise<void> {
  const earlier = await readEarlierDrafts(scope.identityKey, () => rpc.app.getStorageKey.query());
  const missing = earlier.filter(({ name, value }) => value !== null && !values.has(name));
  receive(missing);
  if (missing.length > 0) {
    await saveTexts(missing.map(({ name, value, subChatId }) => ({ name, value, subChatId })));
  }
  removeEarlierDrafts(earlier);
}

function receive(texts: readonly KeptText[]): void {
  for (const { name, value } of texts) {
    // What was typed here is newer, and about to be saved.
    if (unsaved.has(name)) continue;
    // After a pause all texts arrive again. Those that are the same must stay the same objects.
    if (value === JSON.stringify(values.get(name))) continue;
    if (value === null) values.delete(name);
    else values.set(name, parseJson(value));
  }
  changes.emit();
}
