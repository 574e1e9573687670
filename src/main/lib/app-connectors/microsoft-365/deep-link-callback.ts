import { untilAborted } from '#shared/async/abort.ts';
import type { SignInCallback } from '../worker-host/worker-sign-in.ts';

interface ExpectedAnswer {
  state: string;
  resolve: (url: URL) => void;
}

/** Receives the answer of the sign-in page as a link of the application's own scheme. */
export class DeepLinkCallback {
  /** The address that the user has registered with the service. */
  readonly redirectUri: string;
  #expected: ExpectedAnswer | undefined;

  constructor(redirectUri: string) {
    this.redirectUri = redirectUri;
  }

  /** Starts to wait for one answer. A sign-in that waited before no longer gets any. */
  open(): SignInCallback {
    let own: ExpectedAnswer | undefined;
    return {
      redirectUri: this.redirectUri,
      receive: async (state, signal) => {
        const answer = new Promise<URL>((resolve) => (own = { state, resolve }));
        this.#expected = own;
        // The link has left the browser, so there is no page to show.
        return { url: await untilAborted(answer, signal), respond() {} };
      },
      close: () => {
        if (this.#expected === own) this.#expected = undefined;
      },
    };
  }

  /** Returns whether the link is the answer that is waited for. Any web page can open such a link. */
  handleDeeplinkCallback(link: URL): boolean {
    const expected = this.#expected;
    if (!expected || link.searchParams.get('state') !== expected.state) return false;
    this.#expected = undefined;
    expected.resolve(link);
    return true;
  }
}
