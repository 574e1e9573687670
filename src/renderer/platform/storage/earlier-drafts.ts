import * as z from 'zod/mini';
import type { KeptText } from '#shared/chats/kept-texts.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { readStored, writeStored } from './page-storage.ts';

// Earlier versions kept drafts in the browser's storage, encrypted with a key of the main process. The oldest ones
// did not encrypt them.

const sealedSchema = z.object({ iv: z.string(), ciphertext: z.string() });
const cipher = 'AES-GCM';

interface EarlierDraft extends KeptText {
  /** Its key in the browser's storage. */
  key: string;
}

/** Returns the identity's drafts that an earlier version has left. A draft that cannot be decrypted has no value. */
export async function readEarlierDrafts(
  identityKey: string,
  readCipherKey: () => Promise<string>,
): Promise<EarlierDraft[]> {
  const drafts = Object.keys(localStorage).flatMap((key) => nameDraft(key, identityKey) ?? []);
  if (drafts.length === 0) return [];
  const bytes = fromBase64(await readCipherKey());
  const cipherKey = await crypto.subtle.importKey('raw', bytes, cipher, false, ['decrypt']);
  return Promise.all(
    drafts.map(async (draft) => {
      const value = await readValue(draft.key, cipherKey);
      return {
        ...draft,
        value: draft.name === 'draft:new' ? addWorkplace(value, identityKey) : value,
      };
    }),
  );
}

/** The workplace of the next task had a key of its own. */
function addWorkplace(value: string | null, identityKey: string): string | null {
  const workplace = readStored(`new-task-workplace:${identityKey}`, z.looseObject({}));
  const draft = value === null ? undefined : parseJson(value);
  return workplace && isRecord(draft) ? JSON.stringify({ ...draft, workplace }) : value;
}

export function removeEarlierDrafts(drafts: readonly EarlierDraft[]): void {
  for (const { key } of drafts) writeStored(key, undefined);
}

/** Returns the names of a stored draft, or undefined for anything else and for what another identity has written. */
function nameDraft(key: string, identityKey: string) {
  const prefix = `draft:${identityKey}:`;
  if (key.startsWith(prefix)) {
    const conversation = key.slice(prefix.length);
    const [, subChatId] = /^[^:/]+\/([^:/]+)$/.exec(conversation) ?? [];
    return { key, name: `draft:${conversation}`, subChatId };
  }
  const quotedKey = JSON.stringify(identityKey).slice(1, -1);
  const isOwn = key.startsWith('artifact-task-recovery:') && key.includes(quotedKey);
  return isOwn ? { key, name: key, subChatId: undefined } : undefined;
}

async function readValue(key: string, cipherKey: CryptoKey): Promise<string | null> {
  const sealed = readStored(key, sealedSchema);
  if (!sealed) return localStorage.getItem(key);
  try {
    const algorithm = { name: cipher, iv: fromBase64(sealed.iv) };
    const ciphertext = fromBase64(sealed.ciphertext);
    return new TextDecoder().decode(await crypto.subtle.decrypt(algorithm, cipherKey, ciphertext));
  } catch {
    return null;
  }
}

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}
