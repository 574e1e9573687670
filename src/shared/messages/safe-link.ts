import { utf8Length } from './json-limits.ts';

/** The same limit in pages, bridges and the main process: a link that one accepts, all accept. */
export const MAX_ARTIFACT_LINK_URL_BYTES = 8192;

const startsLikeWebAddress = /^https?:\/\//i;
const misleadingCharacter = /[\s\\\p{Cc}\p{Cs}]/u;

/** A web address that shows where it leads: no credentials, no wildcard, nothing that reads as a space. */
export function isSafeArtifactLinkUrl(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > MAX_ARTIFACT_LINK_URL_BYTES) return false;
  if (!startsLikeWebAddress.test(value) || misleadingCharacter.test(value)) return false;
  if (utf8Length(value) > MAX_ARTIFACT_LINK_URL_BYTES || !URL.canParse(value)) return false;
  const url = new URL(value);
  return url.hostname !== '' && !url.hostname.includes('*') && !url.username && !url.password;
}
