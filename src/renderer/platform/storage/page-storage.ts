import { atom } from 'jotai';
import type { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import { createPageLogger } from '../logging/page-logger.ts';

const log = createPageLogger('PageStorage');

/**
 * What this window remembers over restarts: how things look, and what somebody has begun to write. A value that
 * no longer fits its schema counts as absent. Where the browser keeps nothing, it lasts as long as the page.
 */
export function readStored<Value>(key: string, schema: z.ZodType<Value>): Value | undefined {
  try {
    const text = localStorage.getItem(key);
    return text === null ? undefined : schema.safeParse(parseJson(text)).data;
  } catch (error) {
    log.warn('The page storage cannot be read', { key, error: String(error) });
    return undefined;
  }
}

/** Undefined leaves nothing behind. */
export function writeStored(key: string, value: unknown): void {
  try {
    if (value === undefined) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(value));
  } catch (error) {
    log.warn('The page storage cannot be written', { key, error: String(error) });
  }
}

/** Everything whose key begins like this. */
export function forgetStored(prefix: string): void {
  try {
    const keys = Object.keys(localStorage).filter((key) => key.startsWith(prefix));
    for (const key of keys) localStorage.removeItem(key);
  } catch (error) {
    log.warn('The page storage cannot be cleared', { prefix, error: String(error) });
  }
}

/** Interface state that survives a restart and is the same in all windows. */
export function storedAtom<Value>(key: string, schema: z.ZodType<Value>, initial: Value) {
  const stored = (): Value => readStored(key, schema) ?? initial;
  const changed = atom<{ value: Value } | undefined>(undefined);
  changed.onMount = (set) => {
    const listen = (event: StorageEvent): void => {
      if (event.key === key) set({ value: stored() });
    };
    window.addEventListener('storage', listen);
    return () => window.removeEventListener('storage', listen);
  };
  return atom(
    (get) => {
      const change = get(changed);
      return change ? change.value : stored();
    },
    (_get, set, value: Value) => {
      writeStored(key, value);
      set(changed, { value });
    },
  );
}

/** The same for each person who signs in here, by the key of their identity. */
export function ownStoredAtom<Value>(key: string, schema: z.ZodType<Value>, initial: Value) {
  const atoms = new Map<string, ReturnType<typeof storedAtom<Value>>>();
  return (owner: string) => {
    const known = atoms.get(owner) ?? storedAtom(`${key}:${owner}`, schema, initial);
    atoms.set(owner, known);
    return known;
  };
}
