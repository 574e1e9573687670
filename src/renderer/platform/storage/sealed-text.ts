import * as z from 'zod';

export const sealedTextSchema = z.object({ iv: z.string(), ciphertext: z.string() });

type SealedText = z.infer<typeof sealedTextSchema>;

const name = 'AES-GCM';

export function importCipherKey(base64: string): Promise<CryptoKey> {
  return crypto.subtle.importKey('raw', fromBase64(base64), name, false, ['encrypt', 'decrypt']);
}

export async function seal(text: string, key: CryptoKey): Promise<SealedText> {
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const bytes = await crypto.subtle.encrypt({ name, iv }, key, new TextEncoder().encode(text));
  return { iv: toBase64(iv), ciphertext: toBase64(new Uint8Array(bytes)) };
}

/** Returns undefined if the text was modified or sealed with another key. */
export async function unseal(sealed: SealedText, key: CryptoKey): Promise<string | undefined> {
  try {
    const algorithm = { name, iv: fromBase64(sealed.iv) };
    const bytes = await crypto.subtle.decrypt(algorithm, key, fromBase64(sealed.ciphertext));
    return new TextDecoder().decode(bytes);
  } catch {
    return undefined;
  }
}

function toBase64(bytes: Uint8Array): string {
  // A draft can hold a long pasted text, which is too many arguments for one call.
  const chunkSize = 8192;
  let binary = '';
  for (let start = 0; start < bytes.length; start += chunkSize) {
    binary += String.fromCharCode(...bytes.subarray(start, start + chunkSize));
  }
  return btoa(binary);
}

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}
