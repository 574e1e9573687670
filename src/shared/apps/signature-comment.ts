/**
 * Returns the comment that signs the archive of an application. `signature` is the raw ES256 signature of the archive as
 * it is without a comment.
 */
export function formatSignatureComment(kid: string, signature: Uint8Array): string {
  return `nkapp-signature-v1:${kid}:${Buffer.from(signature).toString('base64url')}`;
}
