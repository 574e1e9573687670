import { createHash, randomBytes, randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { Emitter } from '#shared/async/emitter.ts';
import { translate } from '#shared/locale/translate.ts';
import { type Call, json, HttpError, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import { createIdentities, type Identity } from './identities.ts';
import { TokenSigner } from './token-signer.ts';

const sessionSchema = z.object({
  identity: z.string(),
  refreshDigest: z.string(),
  /** Remains valid, because the application may crash before it stores the token that replaced it. */
  previousRefreshDigest: z.string(),
});

const stateSchema = z.object({
  signingKey: z.string(),
  /** Tokens of an earlier generation are refused. */
  tokenGeneration: z.int(),
  sessions: z.record(z.string(), sessionSchema),
  /** The names that users have chosen, by user id. */
  names: z.record(z.string(), z.string()).default({}),
  localUserId: z.string().default('user-local'),
  /** Whether this computer's user also has an organisation. Only earlier versions gave everybody one. */
  hasOrganization: z.boolean().default(true),
});

const claimsSchema = z.object({
  aud: z.string(),
  sid: z.string(),
  identity: z.string(),
  generation: z.int(),
  exp: z.number(),
});

const personalClaimsSchema = z.object({ aud: z.literal('personal'), identity: z.string() });

/** The session and identity that a token belongs to. */
export interface Access {
  sessionId: string;
  identity: Identity;
}

export interface Tokens extends Access {
  accessToken: string;
  refreshToken: string;
  expiresInSeconds: number;
}

export interface AccountsOptions {
  folder: string;
  /** The name of this computer's user, until they choose another. */
  localName: string;
  /** Offers the test accounts at sign-in too. */
  hasTestAccounts?: boolean;
  accessTokenSeconds: number;
}

const modelKeySeconds = 24 * 60 * 60;

/** Manages the users, their sessions and their tokens. */
export class Accounts {
  readonly signer: TokenSigner;
  /** Emits the id of a session when it ends, so that its open connections can end too. */
  readonly sessionEnded = new Emitter<string>();
  readonly #options: AccountsOptions;
  readonly #state: StateFile<z.infer<typeof stateSchema>>;
  /** Most requests read the identities, and asking for the locale takes longer than the rest of that. */
  readonly #locale = Intl.DateTimeFormat().resolvedOptions().locale;

  constructor(options: AccountsOptions) {
    this.#options = options;
    this.#state = new StateFile({
      file: path.join(options.folder, 'accounts.json'),
      schema: stateSchema,
      initial: () => ({
        signingKey: TokenSigner.newKey(),
        tokenGeneration: 0,
        sessions: {},
        names: {},
        localUserId: 'user-local',
        hasOrganization: false,
      }),
    });
    this.signer = new TokenSigner(this.#state.read().signingKey);
  }

  /** Includes the test accounts even if they are not offered, because an old session may belong to one. */
  get identities(): [Identity, ...Identity[]] {
    const { localName, hasTestAccounts } = this.#options;
    const organization = translate(this.#locale, 'localSignIn.organization');
    const { names, localUserId } = this.#state.read();
    const identities = createIdentities(
      localName,
      hasTestAccounts ? 'Harbour Studio' : organization,
      localUserId,
    );
    for (const identity of identities) identity.name = names[identity.userId] ?? identity.name;
    return identities;
  }

  get offeredIdentities(): [Identity, ...Identity[]] {
    return this.#options.hasTestAccounts ? this.identities : [this.identities[0]];
  }

  findOffered(id: string | null | undefined): Identity | undefined {
    return this.offeredIdentities.find((identity) => identity.id === id);
  }

  /** Returns the identities of the same user that the session can switch to, and its own. */
  identitiesOf(current: Identity): Identity[] {
    const hasOrganization = this.#options.hasTestAccounts || this.#state.read().hasOrganization;
    return this.identities.filter(
      ({ userId, organization }) =>
        userId === current.userId && (hasOrganization || !organization || current.organization),
    );
  }

  /** Returns the ids of the sessions in which the user is signed in. */
  sessionsOf(userId: string): string[] {
    const own = this.identities.filter((identity) => identity.userId === userId);
    return Object.entries(this.#state.read().sessions)
      .filter(([, session]) => own.some(({ id }) => id === session.identity))
      .map(([sessionId]) => sessionId);
  }

  /** Returns the user's identity in a team, the personal one for null, or `current` for undefined. */
  selectIdentity(current: Identity, teamId: string | null | undefined): Identity | undefined {
    if (teamId === undefined) return current;
    return this.identitiesOf(current).find((own) => (own.organization?.teamId ?? null) === teamId);
  }

  /**
   * Gives this computer's user another user id from the next sign-in on, so that they are new to the application. What
   * services keep by identity, such as cloud files, stays.
   */
  replaceLocalUser(): void {
    this.#state.update((state) => ({ ...state, localUserId: `user-${randomUUID()}` }));
  }

  rename(userId: string, name: string): void {
    this.#state.update((state) => ({ ...state, names: { ...state.names, [userId]: name } }));
  }

  signIn(identity: Identity): Tokens {
    return this.#renew(randomUUID(), identity, '');
  }

  /** Rotates the session's tokens. A `teamId` switches to that identity of the user; null is the personal one. */
  refresh(refreshToken: string, teamId?: string | null): Tokens | undefined {
    const session = this.#find(refreshToken);
    if (!session) return undefined;
    const identity = this.selectIdentity(this.#identity(session.identity), teamId);
    return identity && this.#renew(session.id, identity, digestOf(refreshToken));
  }

  signOut(refreshToken: string): void {
    const ended = this.#find(refreshToken);
    if (ended) this.endSession(ended.id);
  }

  /** Invalidates all tokens of a session at once. */
  endSession(id: string): void {
    this.#state.update(({ sessions: { [id]: _ended, ...sessions }, ...state }) => ({
      ...state,
      sessions,
    }));
    this.sessionEnded.emit(id);
  }

  /** Invalidates every access token and model key issued so far. */
  expireTokens(): void {
    this.#state.update((state) => ({ ...state, tokenGeneration: state.tokenGeneration + 1 }));
  }

  issueAccessToken(access: Access): { token: string; expiresAt: number } {
    const { userId, organization } = access.identity;
    const audience = organization ? 'biz' : 'user';
    return this.#issue(access, audience, this.#options.accessTokenSeconds, {
      user_id: userId,
      org_id: organization?.id,
      team_id: organization?.teamId,
    });
  }

  issueModelKey(access: Access): { token: string; expiresAt: number } {
    return this.#issue(access, 'model', modelKeySeconds);
  }

  /** Issues a reusable personal access token for signing in without a browser. */
  issuePersonalToken(identity: Identity): string {
    const { signer } = this;
    return signer.sign({ aud: 'personal', sub: identity.userId, identity: identity.id });
  }

  /** Exchanges a personal access token. All exchanges of the same token share one session. */
  exchangePersonalToken(personalToken: string): Tokens | undefined {
    const claims = personalClaimsSchema.safeParse(this.signer.read(personalToken)).data;
    const identity = this.identities.find(({ id }) => id === claims?.identity);
    return identity && this.#renew(digestOf(personalToken), identity, '');
  }

  /** Returns the caller's session. Rejects the request with 401 unless its access token is valid. */
  requireAccess(call: Pick<Call, 'headers'>): Access {
    const access = this.#check(bearerOf(call), ['user', 'biz']);
    if (access) return access;
    throw new HttpError('UNAUTHORIZED', json({ error: 'invalid_token' }, 401));
  }

  /** Returns a route that only signed-in users may call. */
  route(
    method: Route['method'],
    routePath: string,
    respond: (access: Access, call: Call) => Reply | Promise<Reply>,
  ): Route {
    return { method, path: routePath, handle: (call) => respond(this.requireAccess(call), call) };
  }

  checkModelKey(key: string): Access | undefined {
    return this.#check(key, ['model']);
  }

  #find(refreshToken: string) {
    const [id = ''] = refreshToken.split('.');
    const session = this.#state.read().sessions[id];
    const digests = [session?.refreshDigest, session?.previousRefreshDigest];
    return session && digests.includes(digestOf(refreshToken)) ? { id, ...session } : undefined;
  }

  #renew(sessionId: string, identity: Identity, previousRefreshDigest: string): Tokens {
    const refreshToken = `${sessionId}.${randomBytes(32).toString('base64url')}`;
    const session = {
      identity: identity.id,
      refreshDigest: digestOf(refreshToken),
      previousRefreshDigest,
    };
    this.#state.update((state) => ({
      ...state,
      sessions: { ...state.sessions, [sessionId]: session },
    }));
    return {
      accessToken: this.issueAccessToken({ sessionId, identity }).token,
      refreshToken,
      expiresInSeconds: this.#options.accessTokenSeconds,
      sessionId,
      identity,
    };
  }

  #issue({ sessionId, identity }: Access, audience: string, seconds: number, more = {}) {
    const now = Math.floor(Date.now() / 1000);
    const exp = now + seconds;
    const token = this.signer.sign({
      aud: audience,
      sub: identity.userId,
      sid: sessionId,
      identity: identity.id,
      jti: randomUUID(),
      generation: this.#state.read().tokenGeneration,
      iat: now,
      exp,
      ...more,
    });
    return { token, expiresAt: exp * 1000 };
  }

  #check(token: string, audiences: string[]): Access | undefined {
    const { success, data: claims } = claimsSchema.safeParse(this.signer.read(token));
    if (!success || !audiences.includes(claims.aud) || claims.exp * 1000 <= Date.now()) {
      return undefined;
    }
    const { sessions, tokenGeneration } = this.#state.read();
    if (!sessions[claims.sid] || claims.generation < tokenGeneration) return undefined;
    return { sessionId: claims.sid, identity: this.#identity(claims.identity) };
  }

  #identity(id: string): Identity {
    return this.identities.find((identity) => identity.id === id) ?? this.identities[0];
  }
}

export function bearerOf({ headers }: Pick<Call, 'headers'>): string {
  return headers.authorization?.replace(/^Bearer /i, '') ?? '';
}

function digestOf(secret: string): string {
  return createHash('sha256').update(secret).digest('base64url');
}
