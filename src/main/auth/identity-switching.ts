import type { RequestedIdentity } from '#shared/account/identity-switch.ts';
import { errorCode } from '#shared/errors.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import { type Account, accessOf, assertAccessMatchesIdentity } from './account-service.ts';
import { fixedToken } from './api/api-session.ts';
import { AuthError } from './auth-error.ts';
import type { AuthData } from './credential/credential.ts';
import { IdentityLookups, type IdentityLookupsDeps } from './identity-lookups.ts';
import { exactIdentity, validateIdentityContext } from './identity-switch/identity-context.ts';
import { LocalIdentityError } from './identity/errors.ts';
import type { TransitionTicket } from './local-identity/identity-transitions.ts';
import type { BrowserLoginDeps } from './sign-in/browser-login.ts';
import type { WebTokenCredential } from './sign-in/web-identity-credential.ts';
import { selectWebIdentity, webIdentityOriginOf } from './sign-in/web-identity-recovery.ts';
import type { AccountIdentity } from './signed-in-account.ts';

export type IdentitySwitchingDeps = IdentityLookupsDeps & Pick<BrowserLoginDeps, 'track'>;

interface SwitchedAccount extends Account {
  issued: WebTokenCredential;
}

/** Switches between the personal identity of the user and their identities in organisations. */
export abstract class IdentitySwitching extends IdentityLookups {
  readonly #deps: IdentitySwitchingDeps;
  #running: AbortController | undefined;
  #identitySwitchAttempt = 0;

  constructor(deps: IdentitySwitchingDeps) {
    super(deps);
    this.#deps = deps;
  }

  /** The current identity is paused meanwhile, and continues if the switch fails. A later switch wins. */
  async switchIdentity(target: RequestedIdentity): Promise<AccountIdentity> {
    this.abortIdentitySwitch();
    const controller = new AbortController();
    this.#running = controller;
    const properties = { target: target.target, attempt: ++this.#identitySwitchAttempt };
    const ticket = this.localIdentity.beginTransition('identity-switch');
    try {
      const switched = await this.#obtainToken(target, controller);
      const identity = exactIdentity(switched.user);
      await this.changes.run('', () => this.#apply(switched, controller, ticket));
      this.#deps.track({ event_type: AUTH_EVENTS.IDENTITY_SWITCH, ...properties });
      return identity;
    } catch (cause) {
      const error = controller.signal.aborted ? superseded() : cause;
      const failure = { ...properties, error_code: errorCode(error) };
      this.#deps.log.warn('Failed to switch the identity', failure);
      this.#deps.track({ event_type: AUTH_EVENTS.IDENTITY_SWITCH_FAILED, ...failure });
      throw error;
    } finally {
      if (this.#running === controller) this.#running = undefined;
      this.localIdentity.finishTransition(ticket);
    }
  }

  assertIdentitySwitchActive(controller: AbortController): void {
    if (controller.signal.aborted || controller !== this.#running) throw superseded();
    if (this.isCredentialAccessBlocked()) throw reauthenticationRequired();
    this.localIdentity.assertRestartNotRequired();
  }

  protected abortIdentitySwitch(): void {
    this.#running?.abort(superseded());
  }

  /** Ends a running switch too, because it began in the previous session, which may be somebody else's. */
  protected override commit(...change: Parameters<IdentityLookups['commit']>): void {
    this.abortIdentitySwitch();
    super.commit(...change);
  }

  async #obtainToken(
    target: RequestedIdentity,
    controller: AbortController,
  ): Promise<SwitchedAccount> {
    const { accounts, services } = this.#deps;
    const { signal } = controller;
    this.assertIdentitySwitchActive(controller);
    const credential = this.#requireSwitchableCredential();
    const { endpoints } = credential;
    const session = await this.#asCaller(controller, (token) =>
      accounts.exchangeSession(endpoints, fixedToken(token), signal),
    );
    this.assertIdentitySwitchActive(controller);
    const issued = await selectWebIdentity(services, {
      origin: webIdentityOriginOf(services, credential),
      sessionToken: session.token,
      identity: { isBiz: target.target === 'biz', teamId: target.teamId ?? null },
      signal,
    });
    this.assertIdentitySwitchActive(controller);
    const account = await accounts.readAccount(endpoints, fixedToken(issued.token), signal);
    validateIdentityContext(target, account.user);
    assertAccessMatchesIdentity(account);
    return { ...account, issued };
  }

  /** Makes the call with the current identity's token, and once more with a new one after a 401. */
  async #asCaller<Result>(
    controller: AbortController,
    call: (token: string) => Promise<Result>,
  ): Promise<Result> {
    const { signal } = controller;
    const token = await this.ensureFreshAccessToken({ signal });
    this.assertIdentitySwitchActive(controller);
    if (!token) throw reauthenticationRequired();
    try {
      return await call(token);
    } catch (error) {
      if (!(error instanceof AuthError) || error.status !== 401) throw error;
    }
    const context = { rejectedToken: token, signal };
    const recovered = await this.recoverAccessTokenFromUnauthorized(context);
    this.assertIdentitySwitchActive(controller);
    if (recovered) return call(recovered);
    throw new AuthError('REAUTH_REQUIRED', 'caller authorization could not be recovered', {
      recovery: 'sign-in',
    });
  }

  async #apply(switched: SwitchedAccount, controller: AbortController, ticket: TransitionTicket) {
    const { store } = this.#deps;
    const toCredential = (): AuthData => {
      this.assertIdentitySwitchActive(controller);
      const previous = this.#requireSwitchableCredential();
      return {
        ...previous,
        ...switched.issued,
        user: switched.user,
        access: accessOf(switched),
        identityVersion: previous.identityVersion + 1,
        verifiedAt: Date.now(),
      };
    };
    if (!this.identityKeyOf(toCredential())) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
    try {
      await store.save(toCredential());
      // A refresh that is under way rotates the refresh token, which the new identity goes on using.
      await this.tokens.waitForRefresh(controller.signal);
      this.commit(toCredential(), 'identity-switch', ticket);
      this.emitAuthContextCommitted('identity-calibrated');
    } finally {
      // Writes whichever identity is current now, so that a switch that failed late leaves no trace on disk.
      this.updateCredential({});
    }
  }

  /** A personal access token and a premium sign-in are each bound to one identity. */
  #requireSwitchableCredential(): AuthData {
    const credential = this.usableCredential;
    if (credential?.refreshStrategy === 'oauth' && !this.isPremiumLoginSession()) return credential;
    throw reauthenticationRequired();
  }
}

function superseded(): AuthError {
  return new AuthError('SERVER_ERROR', 'identity switch was superseded');
}

function reauthenticationRequired(): AuthError {
  return new AuthError('REAUTH_REQUIRED', 'caller authorization requires reauthentication', {
    recovery: 'sign-in',
  });
}
