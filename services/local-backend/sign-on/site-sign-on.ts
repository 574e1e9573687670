import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { translate } from '#shared/locale/translate.ts';
import { type Call, json, languageOf, type Reply, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';

const siteOrigin = 'https://sign-on.nuvikwork.test';
const credentialSeconds = 15 * 60;
const sessionSeconds = 12 * 60 * 60;
const requestSchema = z.object({ origin: z.string() });
const claimsSchema = z.object({ aud: z.string(), identity: z.string(), exp: z.number() });

/**
 * The website on which users see their account, and by which other sites could recognise them. The application opens it
 * with a credential, in a tab or in the frame of a workbench.
 */
export class SiteSignOn {
  readonly #accounts: Accounts;

  constructor({ accounts }: { accounts: Accounts }) {
    this.#accounts = accounts;
  }

  /** The route by which the application gets credentials for the website. */
  get routes(): Route[] {
    return [
      this.#accounts.route('POST', '/api/v1/site-credentials', ({ identity }, { body }) => {
        const { data } = requestSchema.safeParse(parseJson(body.toString()));
        if (data?.origin !== siteOrigin) return json({ code: 'site_unknown' }, 403);
        const token = this.#sign('credential', identity, credentialSeconds);
        return json({ token, expires_in: credentialSeconds });
      }),
    ];
  }

  get siteRoutes(): Route[] {
    const route = (path: string, handle: (call: Call) => Reply): Route => ({
      method: 'GET',
      path,
      origins: [siteOrigin],
      handle,
    });
    return [
      route('/', (call) => {
        const identity = this.#find(call, 'session') ?? this.#find(call, 'credential');
        return renderPage(languageOf(call), identity?.name);
      }),
      route('/session', (call) => {
        const identity = this.#find(call, 'credential');
        if (!identity) return json({ error: 'signed_out' }, 401);
        const session = this.#sign('session', identity, sessionSeconds);
        // The page is also shown in frames of other sites.
        const cookie = `account_session=${session}; Max-Age=${sessionSeconds}; Path=/; Secure; HttpOnly; SameSite=None`;
        return { headers: { 'set-cookie': cookie, 'cache-control': 'no-store' }, body: '' };
      }),
    ];
  }

  #sign(kind: 'credential' | 'session', { id }: Identity, seconds: number): string {
    const claims = { aud: `${siteOrigin}/${kind}`, identity: id, exp: Date.now() + seconds * 1000 };
    return this.#accounts.signer.sign(claims);
  }

  #find({ headers }: Call, kind: 'credential' | 'session'): Identity | undefined {
    const name = kind === 'credential' ? 'token=' : 'account_session=';
    const cookie = (headers.cookie ?? '').split('; ').find((it) => it.startsWith(name));
    const { data } = claimsSchema.safeParse(
      this.#accounts.signer.read(cookie?.slice(name.length) ?? ''),
    );
    if (data?.aud !== `${siteOrigin}/${kind}` || data.exp <= Date.now()) return undefined;
    return this.#accounts.identities.find(({ id }) => id === data.identity);
  }
}

function renderPage(language: string, userName: string | undefined): Reply {
  const text =
    userName === undefined
      ? translate(language, 'businessPages.signedOut')
      : translate(language, 'businessPages.signedIn', { name: userName });
  const shown = text.replaceAll(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
  return {
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': "default-src 'none'; frame-ancestors 'none'",
      'cache-control': 'no-store',
    },
    body: `<!doctype html><meta charset="utf-8"><title>${shown}</title><p>${shown}</p>`,
  };
}
