import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { defineModuleAdapter } from './held-value.ts';

/** One of the product's own sites, which guests open signed in. */
export interface SiteBinding {
  readonly webOrigin: string;
  /** Also covers the names below this domain. */
  readonly cookieDomain?: string;
}

export interface WebSignOn {
  /** The origins whose pages may be signed in inside a workbench's view. */
  readonly frameOrigins: readonly string[];
  readonly sites: readonly SiteBinding[];
}

const siteSchema = z.looseObject({
  web_origin: z.string().refine(isCanonicalHttpsOrigin),
  cookie_domain: z
    .string()
    .regex(/^[a-z\d-]+(?:\.[a-z\d-]+)+$/)
    .optional(),
});

/** Without a configuration, no site is signed in to. */
export const webSignOn = defineModuleAdapter<WebSignOn>({
  moduleKey: 'web-sign-on',
  empty: { frameOrigins: [], sites: [] },
  prepare(module) {
    try {
      const sites = z.array(siteSchema).parse(isRecord(module) ? (module.sites ?? []) : []);
      const frameOrigins = readAllowedOrigins(module);
      return { ok: true, value: { frameOrigins, sites: sites.map(toSiteBinding) } };
    } catch (error) {
      return { ok: false, reason: errorMessage(error) };
    }
  },
});

/** Returns the allowed origins without duplicates. One bad entry makes the whole policy invalid. */
export function readAllowedOrigins(response: unknown): string[] {
  if (!isRecord(response)) throw invalid('response must be an object');
  const { allowed_origins: origins } = response;
  if (!Array.isArray(origins)) throw invalid('response allowed_origins must be an array');
  const checked = origins.map((origin: unknown) => {
    if (typeof origin !== 'string' || origin !== origin.trim()) {
      throw invalid('contains a non-string or untrimmed origin');
    }
    if (!URL.canParse(origin)) throw invalid('contains an invalid origin');
    if (!isCanonicalHttpsOrigin(origin)) throw invalid('contains a non-canonical HTTPS origin');
    return origin;
  });
  return [...new Set(checked)];
}

function isCanonicalHttpsOrigin(text: string): boolean {
  const url = URL.parse(text);
  return url?.protocol === 'https:' && url.origin === text && !url.hostname.includes('*');
}

function toSiteBinding({ web_origin: webOrigin, cookie_domain }: z.infer<typeof siteSchema>) {
  const host = new URL(webOrigin).hostname;
  if (cookie_domain === undefined) return { webOrigin };
  const isOwn = host === cookie_domain || host.endsWith(`.${cookie_domain}`);
  if (!isOwn) throw invalid('contains a cookie domain of another site');
  return { webOrigin, cookieDomain: cookie_domain };
}

function invalid(problem: string): Error {
  return new Error(`Workbench SSO policy ${problem}`);
}
