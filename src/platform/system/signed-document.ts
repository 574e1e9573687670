import { createPublicKey, verify } from 'node:crypto';
import { parseJson } from '#shared/json.ts';
import { signedDocumentSchema } from '#shared/updates/release.ts';

/** Returns the parsed payload. Throws if the signature is not from the owner of the public key (PEM). */
export function readSignedDocument(text: string, publicKey: string): unknown {
  const { success, data } = signedDocumentSchema.safeParse(parseJson(text));
  if (!success) throw new Error('The document has no signature');
  const signature = Buffer.from(data.signature, 'base64');
  if (!verify(null, Buffer.from(data.payload), createPublicKey(publicKey), signature))
    throw new Error('The document has a wrong signature');
  return parseJson(data.payload);
}
