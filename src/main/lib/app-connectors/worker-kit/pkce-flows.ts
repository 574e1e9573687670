import { createHash, randomBytes } from 'node:crypto';
import type { CategoryLogger } from '#shared/logger.ts';

export interface PkceFlow {
  codeVerifier: string;
  codeChallenge: string;
  state: string;
  redirectUri: string;
  scopes: string[];
}

/** What the service passed to the redirect URI. */
export interface AuthorizationCallback {
  code?: string;
  state?: string;
  error?: string;
  errorDescription?: string;
}

const flowTimeoutMs = 10 * 60_000;

/** Holds the sign-in that is waiting for the user. There is at most one at a time. */
export class PkceFlows {
  readonly #deps: { service: string; log: CategoryLogger };
  #flow: PkceFlow | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: { service: string; log: CategoryLogger }) {
    this.#deps = deps;
  }

  /** Begins a sign-in, in place of one that was started before. */
  begin(request: Pick<PkceFlow, 'redirectUri' | 'scopes'>): PkceFlow {
    this.cancel();
    const { service, log } = this.#deps;
    const codeVerifier = randomBytes(48).toString('base64url');
    this.#flow = {
      ...request,
      codeVerifier,
      codeChallenge: createHash('sha256').update(codeVerifier).digest('base64url'),
      state: randomBytes(24).toString('base64url'),
    };
    this.#timer = setTimeout(() => {
      log.warn(`${service} PKCE auth flow timed out in worker`);
      this.cancel();
    }, flowTimeoutMs).unref();
    return this.#flow;
  }

  /** Returns false once the user has cancelled the sign-in or started again. */
  isCurrent(flow: PkceFlow): boolean {
    return this.#flow === flow;
  }

  /** Ends the sign-in with what `exchange` makes of the code. Throws if the service or the user has refused. */
  async complete<Result>(
    { code, state, error, errorDescription }: AuthorizationCallback,
    exchange: (flow: PkceFlow, code: string) => Promise<Result>,
  ): Promise<Result> {
    const { service } = this.#deps;
    const flow = this.#flow;
    if (!flow) throw new Error(`No ${service} sign-in is in progress`);
    if (!state || state !== flow.state) {
      throw new Error(`The response does not belong to this ${service} sign-in`);
    }
    try {
      if (error) throw new Error(errorDescription || `${service} refused the sign-in: ${error}`);
      if (!code) throw new Error(`${service} returned no authorization code`);
      return await exchange(flow, code);
    } finally {
      if (this.isCurrent(flow)) this.cancel();
    }
  }

  cancel(): void {
    clearTimeout(this.#timer);
    this.#flow = undefined;
  }
}
