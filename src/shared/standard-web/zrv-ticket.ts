import { FELTO_DESKTOP_LOGIN_ORIGINS } from '../profile/origins.ts';

const ticketParameter = 'sso_ticket';
const zrvOrigins: readonly string[] = Object.values(FELTO_DESKTOP_LOGIN_ORIGINS);

/** Removes the single sign-on ticket from a Felto URL. Any other URL is returned as it is. */
export function stripStandardWebZrvTicket(url: string): string {
  const parsed = URL.parse(url);
  if (!parsed || !zrvOrigins.includes(parsed.origin)) return url;
  const pieces = parsed.search.slice(1).split('&');
  const kept = pieces.filter(
    (piece) =>
      !Array.from(new URLSearchParams(piece).keys()).some(
        (key) => key.toLowerCase() === ticketParameter,
      ),
  );
  if (kept.length === pieces.length) return url;
  parsed.search = kept.join('&');
  return parsed.href;
}
