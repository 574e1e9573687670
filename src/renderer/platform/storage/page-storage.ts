import { atom } from 'jotai';
import * as z from 'zod/mini';
import { parseJson } from '#shared/json.ts';
import { createPageLogger } from '../logging/page-logger.ts';

const log = createPageLogger('PageStorage');

/**
 * Reads a value that persists across restarts, such as a preference. A value that fails its schema
 * counts as absent. Without browser storage, values last only as long as the page.
 */
export function readStored<Value>(key: string, schema: z.core.$ZodType<Value>): Value | undefined {
  try {
    const text = localStorage.getItem(key);
    return text === null ? undefined : z.safeParse(schema, parseJson(text)).data;
  } catch (error) {
    log.warn('The page storage cannot be read', { key, error: String(error) });
    return undefined;
  }
}

/** Stores a value. Undefined removes the key. */
export function writeStored(key: string, value: unknown): void {
  try {
    if (value === undefined) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(value));
  } catch (error) {
    log.warn('The page storage cannot be written', { key, error: String(error) });
  }
}

/** Creates an atom that survives restarts and is shared by all windows. */
export function storedAtom<Value>(key: string, schema: z.core.$ZodType<Value>, initial: Value) {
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

/** Creates a stored atom with a separate value for each identity. */
export function ownStoredAtom<Value>(key: string, schema: z.core.$ZodType<Value>, initial: Value) {
  const atoms = new Map<string, ReturnType<typeof storedAtom<Value>>>();
  return (owner: string) => {
    const known = atoms.get(owner) ?? storedAtom(`${key}:${owner}`, schema, initial);
    atoms.set(owner, known);
    return known;
  };
}
