import * as z from 'zod';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { AuthenticatedFrame } from './types.ts';

const maxUrlLength = 2048;
const unitMs = { m: 60_000, h: 60 * 60_000, d: 24 * 60 * 60_000 };
/** Query parameters that sign somebody in once, by their lower-case names. */
const ticketParameters = new Set(['sso_ticket', 'ticket', 'auth_ticket', 'authtoken']);

/** Parses a duration such as "30m". An absent one stays absent. */
export function parseSsoSessionReuseDuration(
  value: unknown,
  fieldName = 'ssoSessionReuseDuration',
): { value: string; milliseconds: number } | undefined {
  if (value === undefined || value === null) return undefined;
  const match = typeof value === 'string' ? /^([1-9]\d*)([mhd])$/.exec(value) : null;
  if (!match) throw invalid(`${fieldName} must be a positive duration using m, h, or d`);
  const milliseconds = Number(match[1]) * unitMs[match[2] as keyof typeof unitMs];
  if (Number.isSafeInteger(milliseconds)) return { value: match[0], milliseconds };
  throw invalid(`${fieldName} exceeds the safe duration limit`);
}

/** Returns the origin. Throws unless it is written exactly as browsers write it. */
export function normalizeSessionOrigin(value: unknown, fieldName: string): string {
  const url = parseUrl(value, fieldName, 'must be a valid HTTPS Origin');
  if (url.protocol === 'https:' && url.origin === value) return url.origin;
  throw invalid(`${fieldName} must be a canonical HTTPS Origin`);
}

/** Returns the address at which a session begins. It is fixed, so that nothing can be passed in it. */
export function normalizeBootstrapUrl(
  value: unknown,
  sessionOrigin: string,
  fieldName: string,
): string {
  const url = parseUrl(value, fieldName, 'must be a valid HTTPS URL');
  const hasExtras = url.username || url.password || url.search || url.hash;
  if (url.protocol === 'https:' && !hasExtras && url.origin === sessionOrigin) return url.href;
  throw invalid(`${fieldName} must be a fixed HTTPS URL on the Session Origin`);
}

/** Reads the signed-in frames that a manifest declares. */
export const authenticatedFrameSchema = z
  .object({
    sessionOrigin: z.string(),
    bootstrapUrl: z.string(),
    ssoSessionReuseDuration: z.string().optional(),
  })
  .transform((declared, context): AuthenticatedFrame => {
    try {
      const sessionOrigin = normalizeSessionOrigin(declared.sessionOrigin, 'sessionOrigin');
      const reuse = parseSsoSessionReuseDuration(declared.ssoSessionReuseDuration);
      return {
        sessionOrigin,
        bootstrapUrl: normalizeBootstrapUrl(declared.bootstrapUrl, sessionOrigin, 'bootstrapUrl'),
        ...(reuse && { ssoSessionReuseDuration: reuse }),
      };
    } catch (error) {
      context.addIssue(errorMessage(error));
      return z.NEVER;
    }
  });

type TrustedUrl =
  | { value: { cleanUrl: string; origin: string } }
  | { errorCode: 'INVALID_URL' | 'URL_NOT_ALLOWED' };

/** Decides which addresses may be opened signed in, and takes tickets out of them. */
export class TrustedUrlPolicyService {
  #allowed: ReadonlySet<string>;

  constructor(allowedOrigins: readonly string[] = []) {
    this.#allowed = new Set(allowedOrigins);
  }

  validate(address: string): TrustedUrl {
    const url = address.length <= maxUrlLength ? URL.parse(address) : null;
    if (url?.protocol !== 'https:' || url.username || url.password) {
      return { errorCode: 'INVALID_URL' };
    }
    if (!this.isAllowedOrigin(url.origin)) return { errorCode: 'URL_NOT_ALLOWED' };
    for (const name of Array.from(url.searchParams.keys())) {
      if (ticketParameters.has(name.toLowerCase())) url.searchParams.delete(name);
    }
    return { value: { cleanUrl: url.href, origin: url.origin } };
  }

  listAllowedOrigins(): string[] {
    return Array.from(this.#allowed);
  }

  replaceAllowedOrigins(origins: readonly string[]): void {
    this.#allowed = new Set(origins);
  }

  isAllowedOrigin(origin: string): boolean {
    return this.#allowed.has(origin);
  }
}

function parseUrl(value: unknown, fieldName: string, fault: string): URL {
  if (typeof value === 'string' && value.length > maxUrlLength) {
    throw invalid(`${fieldName} exceeds the URL length limit`);
  }
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url) return url;
  throw invalid(`${fieldName} ${fault}`);
}

function invalid(message: string): CodedError {
  return new CodedError('INVALID_WORKBENCH_PACKAGE', { message });
}
