import type { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import { forgetStored, readStored, writeStored } from './page-storage.ts';
import { importCipherKey, sealedTextSchema, seal, unseal } from './sealed-text.ts';

// Stores what the user has typed. It may contain a secret, and the browser's log keeps a value long after it was
// removed, so only ciphertext reaches the browser. Reads come from memory, because decrypting is asynchronous.

const log = createPageLogger('PrivateStorage');
const texts = new Map<string, string>();
let cipherKey: CryptoKey | undefined;

/** Loads the stored values and follows other windows. Without a key, values last only as long as the page. */
export async function openPrivateStorage(readKey: () => Promise<string>): Promise<void> {
  texts.clear();
  try {
    cipherKey = await importCipherKey(await readKey());
    window.addEventListener('storage', followOtherWindow);
    await Promise.all(Object.keys(localStorage).map(load));
  } catch (error) {
    log.warn('Failed to open the private storage', { error: String(error) });
  }
}

/** Reads a value. One that fails its schema or cannot be decrypted counts as absent. */
export function readPrivate<Value>(key: string, schema: z.ZodType<Value>): Value | undefined {
  const text = texts.get(key);
  // Earlier versions stored these values unencrypted.
  return text === undefined ? readStored(key, schema) : schema.safeParse(parseJson(text)).data;
}

/** Stores a value. Undefined removes the key. */
export function writePrivate(key: string, value: unknown): void {
  if (value === undefined) {
    texts.delete(key);
    writeStored(key, undefined);
    return;
  }
  const text = JSON.stringify(value);
  texts.set(key, text);
  save(key, text).catch((error: unknown) =>
    log.warn('Failed to encrypt a value', { key, error: String(error) }),
  );
}

/** Removes every key that starts with `prefix`. */
export function forgetPrivate(prefix: string): void {
  for (const key of texts.keys()) if (key.startsWith(prefix)) texts.delete(key);
  forgetStored(prefix);
}

async function save(key: string, text: string): Promise<void> {
  if (!cipherKey) return;
  const sealed = await seal(text, cipherKey);
  // The value may have been replaced or removed meanwhile.
  if (texts.get(key) === text) writeStored(key, sealed);
}

async function load(key: string): Promise<void> {
  const read = () => readStored(key, sealedTextSchema);
  const sealed = read();
  const text = sealed && cipherKey && (await unseal(sealed, cipherKey));
  // A newer write has its own event.
  if (read()?.iv !== sealed?.iv) return;
  if (text === undefined) texts.delete(key);
  else texts.set(key, text);
}

function followOtherWindow({ key }: StorageEvent): void {
  if (key !== null) void load(key);
}
