import { randomBytes } from 'node:crypto';
import * as z from 'zod';
import { openLoopbackCallback } from '#main/auth/sign-in/loopback-callback.ts';
import { renderResultPage } from '#main/auth/sign-in/result-page.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import { isServiceUrl } from '#shared/spaces/service-url.ts';

const callbackPath = '/connected';
const timeoutMs = 10 * 60_000;

/** What the service sends for a sign-in: its page, which returns to the given address with the id of the connection. */
const connectSessionSchema = z.looseObject({
  authorize_url: z.string().refine(isServiceUrl, 'The page of a sign-in must use https'),
});

interface Deps {
  openSignInPage: (url: string, signal: AbortSignal) => Promise<void>;
  language: () => string;
}

interface SignInOptions {
  /** Lets the sign-in register the application as a client by itself. */
  automaticRegistration?: boolean;
  signal?: AbortSignal;
}

/** Shows the sign-in pages of outside services. */
export class SpaceAuthorizationWindows {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Resolves to the id of the new connection, or to null if the user declines. An abort closes the page. */
  async authorize(
    session: unknown,
    { automaticRegistration = false, signal }: SignInOptions = {},
  ): Promise<string | null> {
    const { openSignInPage, language } = this.#deps;
    const { authorize_url: address } = connectSessionSchema.parse(session);
    const { signal: ended, abort } = linkedAbort(signal, AbortSignal.timeout(timeoutMs));
    ended.throwIfAborted();
    const callback = await openLoopbackCallback(callbackPath);
    try {
      const state = randomBytes(16).toString('hex');
      const page = new URL(address);
      page.searchParams.set('redirect_uri', callback.redirectUri);
      page.searchParams.set('state', state);
      if (automaticRegistration) page.searchParams.set('automatic_registration', 'true');
      const [answer] = await Promise.all([
        callback.receive(state, ended),
        openSignInPage(page.href, ended),
      ]);
      const connectionId = answer.url.searchParams.get('connection_id');
      const error = answer.url.searchParams.get('error');
      const failure = error ? new SpaceApiError(502, 'connector_authorization_failed') : undefined;
      answer.respond(renderResultPage(language(), failure && { error: failure }));
      if (failure && error !== 'access_denied') throw failure;
      return connectionId || null;
    } finally {
      // Closes the page if it is still open.
      abort();
      callback.close();
    }
  }
}
