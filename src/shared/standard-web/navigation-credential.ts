import { withoutInitialHostContext } from '../embedded-apps/initial-host-context.ts';
import { stripStandardWebZrvTicket } from './zrv-ticket.ts';

const credentialWords =
  /token|ticket|secret|signature|authorization|credential|password|^sig$|(?:^|[-_])code(?:$|[-_])/i;
const harmlessKeys = /^(?:country|error)[-_]code$/i;

/** Returns whether the URL seems to carry a ticket, a token or another credential. */
export function hasStandardWebNavigationCredential(url: string): boolean {
  const { searchParams, hash } = new URL(url);
  if (Array.from(searchParams.keys()).some(isCredentialKey)) return true;
  try {
    const pieces = decodeURIComponent(hash.slice(1)).split(/[?&#;]/);
    return pieces.some((piece) => piece.includes('=') && isCredentialKey(piece.split('=')[0]!));
  } catch {
    return true;
  }
}

/** Returns the address that may be shown and stored, without credentials and what the application has added. */
export function toPublicStandardWebUrl(url: string): string {
  if (!URL.canParse(url)) return url;
  const shown = withoutInitialHostContext(stripStandardWebZrvTicket(url));
  if (!hasStandardWebNavigationCredential(shown)) return shown;
  const { origin, pathname } = new URL(shown);
  return origin + pathname;
}

function isCredentialKey(key: string): boolean {
  return credentialWords.test(key) && !harmlessKeys.test(key);
}
