import { createHmac, randomBytes } from 'node:crypto';

/** Returns a function that digests values for one claim. Nobody can guess a short secret from such a digest. */
export function createSealedDigest(): (value: unknown) => string {
  const key = randomBytes(32);
  return (value) => createHmac('sha256', key).update(JSON.stringify(value)).digest('hex');
}
