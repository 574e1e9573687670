import { ignoreGone } from '../browser/pipe.ts';
import type { GuestLoadOptions, GuestNavigation } from './api.ts';
import type { NetworkGate } from './network-gate.ts';
import type { RequestHolds } from './request-holds.ts';
import type { GuestTarget } from './target.ts';

interface Paused {
  requestId: string;
  request: { url: string };
  frameId: string;
  resourceType: string;
  /** Present when a redirect led to this request. */
  redirectedRequestId?: string;
}

interface AuthRequired {
  requestId: string;
  authChallenge: { source: 'Server' | 'Proxy'; origin: string; realm: string };
}

export interface Credentials {
  username: string;
  password: string;
}

interface Deps {
  mainFrameId: string;
  decide: (navigation: Omit<GuestNavigation, 'hasUserGesture'>) => 'allow' | 'block';
  /** Runs before a document is requested. */
  prepare: (url: string) => Promise<void>;
  askLogin: (site: string, realm: string) => Promise<Credentials | null>;
  holds: Pick<RequestHolds, 'watch' | 'prepare'>;
  gate: Pick<NetworkGate, 'username' | 'password'>;
}

/** Holds each request for a document until the application has allowed it. */
export class NavigationGuard {
  readonly #deps: Deps;
  /** What the next request of the main frame carries. */
  #load: GuestLoadOptions | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  setLoadOptions(load: GuestLoadOptions | undefined): void {
    this.#load = load;
  }

  async watch(target: GuestTarget): Promise<void> {
    target.on<Paused>('Fetch.requestPaused', (paused) => {
      this.#answer(target, paused).catch(ignoreGone);
    });
    target.on<AuthRequired>('Fetch.authRequired', (challenge) => {
      this.#authenticate(target, challenge).catch(ignoreGone);
    });
    target.on<{ frameId: string; url: string }>('Page.frameScheduledNavigation', (scheduled) => {
      // Such an address starts no request, and the browser does not follow it.
      if (/^(https?|about|blob|data|javascript):/i.test(scheduled.url)) return;
      this.#decide(scheduled.url, scheduled.frameId, false);
    });
    await this.#deps.holds.watch(target);
  }

  #decide(url: string, frameId: string, isRedirect: boolean): 'allow' | 'block' {
    const isMainFrame = frameId === this.#deps.mainFrameId;
    return this.#deps.decide({ url, isMainFrame, isRedirect });
  }

  async #answer(target: GuestTarget, paused: Paused): Promise<void> {
    const { requestId, request, frameId, resourceType, redirectedRequestId } = paused;
    if (resourceType !== 'Document') {
      await this.#continue(target, paused);
      return;
    }
    const isRedirect = redirectedRequestId !== undefined;
    const isMainFrame = frameId === this.#deps.mainFrameId;
    const load = isMainFrame && !isRedirect ? this.#load : undefined;
    if (load) this.#load = undefined;
    if (this.#decide(request.url, frameId, isRedirect) === 'block') {
      // An aborted navigation leaves the current document in place.
      await target.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    await this.#deps.prepare(request.url);
    await this.#continue(target, paused, load);
  }

  /** Lets the request leave once the application has prepared the partition for it. */
  async #continue(target: GuestTarget, paused: Paused, load?: GuestLoadOptions): Promise<void> {
    const { requestId, request } = paused;
    if (await this.#deps.holds.prepare(request.url)) {
      await target.send('Fetch.continueRequest', { requestId, ...requestChanges(paused, load) });
    } else {
      await target.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    }
  }

  async #authenticate(target: GuestTarget, challenge: AuthRequired): Promise<void> {
    const { requestId, authChallenge } = challenge;
    const { gate, askLogin } = this.#deps;
    const isOurs = authChallenge.source === 'Proxy';
    const credentials = isOurs ? gate : await askLogin(authChallenge.origin, authChallenge.realm);
    const response = credentials ? 'ProvideCredentials' : 'CancelAuth';
    const { username, password } = credentials ?? {};
    await target.send('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: { response, username, password },
    });
  }
}

function requestChanges({ request }: Paused, load: GuestLoadOptions | undefined): object {
  if (!load?.headers && !load?.postBody) return {};
  const own = (request as { headers?: Record<string, string> }).headers ?? {};
  const headers = Object.entries({ ...own, ...load.headers });
  return {
    headers: headers.map(([name, value]) => ({ name, value })),
    ...(load.postBody && {
      method: 'POST',
      postData: Buffer.from(load.postBody).toString('base64'),
    }),
  };
}
