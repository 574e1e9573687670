import { utf8Length } from './json-limits.ts';

/** Pages, bridges and the main process share this limit, so that they accept the same links. */
export const MAX_ARTIFACT_LINK_URL_BYTES = 8192;

const startsLikeWebAddress = /^https?:\/\//i;
const misleadingCharacter = /[\s\\\p{Cc}\p{Cs}]/u;

/** Returns whether a value is an unambiguous web URL: no credentials, wildcard or whitespace. */
export function isSafeArtifactLinkUrl(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > MAX_ARTIFACT_LINK_URL_BYTES) return false;
  if (!startsLikeWebAddress.test(value) || misleadingCharacter.test(value)) return false;
  if (utf8Length(value) > MAX_ARTIFACT_LINK_URL_BYTES || !URL.canParse(value)) return false;
  const url = new URL(value);
  return url.hostname !== '' && !url.hostname.includes('*') && !url.username && !url.password;
}
