import { createHash, randomBytes, randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { type Call, json, Refusal } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import { createIdentities, type Identity } from './identities.ts';
import { TokenSigner } from './token-signer.ts';

const sessionSchema = z.object({
  identity: z.string(),
  refreshDigest: z.string(),
  /** Still good, since an application may die before it has stored the token that replaced it. */
  previousRefreshDigest: z.string(),
});

const stateSchema = z.object({
  signingKey: z.string(),
  /** Tokens of an earlier generation are refused. */
  tokenGeneration: z.int(),
  sessions: z.record(z.string(), sessionSchema),
});

const claimsSchema = z.object({
  aud: z.string(),
  sid: z.string(),
  identity: z.string(),
  generation: z.int(),
  exp: z.number(),
});

const personalClaimsSchema = z.object({ aud: z.literal('personal'), identity: z.string() });

/** Who somebody is signed in as, and since which sign-in. */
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
  localName: string;
  accessTokenSeconds: number;
}

const modelKeySeconds = 24 * 60 * 60;

/** The people, their sessions and everything that opens a service to them. */
export class Accounts {
  readonly identities: [Identity, ...Identity[]];
  readonly signer: TokenSigner;
  readonly #accessTokenSeconds: number;
  readonly #state: StateFile<z.infer<typeof stateSchema>>;

  constructor(options: AccountsOptions) {
    this.identities = createIdentities(options.localName);
    this.#accessTokenSeconds = options.accessTokenSeconds;
    this.#state = new StateFile({
      file: path.join(options.folder, 'accounts.json'),
      schema: stateSchema,
      initial: () => ({ signingKey: TokenSigner.newKey(), tokenGeneration: 0, sessions: {} }),
    });
    this.signer = new TokenSigner(this.#state.read().signingKey);
  }

  /** The person's own identities. */
  identitiesOf({ userId }: Identity): Identity[] {
    return this.identities.filter((identity) => identity.userId === userId);
  }

  signIn(identity: Identity): Tokens {
    return this.#renew(randomUUID(), identity, '');
  }

  /** New tokens of the session; with a team (null: none), for that identity of the same person. */
  refresh(refreshToken: string, teamId?: string | null): Tokens | undefined {
    const session = this.#find(refreshToken);
    if (!session) return undefined;
    const current = this.#identity(session.identity);
    const identity =
      teamId === undefined
        ? current
        : this.identitiesOf(current).find((own) => (own.organization?.teamId ?? null) === teamId);
    return identity && this.#renew(session.id, identity, digestOf(refreshToken));
  }

  signOut(refreshToken: string): void {
    const ended = this.#find(refreshToken);
    if (!ended) return;
    this.#state.update(({ sessions: { [ended.id]: _ended, ...sessions }, ...state }) => ({
      ...state,
      sessions,
    }));
  }

  /** Refuses every access token and model key given out so far. */
  expireTokens(): void {
    this.#state.update((state) => ({ ...state, tokenGeneration: state.tokenGeneration + 1 }));
  }

  issueAccessToken(access: Access): { token: string; expiresAt: number } {
    const { userId, organization } = access.identity;
    const audience = organization ? 'biz' : 'user';
    return this.#issue(access, audience, this.#accessTokenSeconds, {
      user_id: userId,
      org_id: organization?.id,
      team_id: organization?.teamId,
    });
  }

  issueModelKey(access: Access): { token: string; expiresAt: number } {
    return this.#issue(access, 'model', modelKeySeconds);
  }

  /** Signs in without a browser, as often as one likes. */
  issuePersonalToken(identity: Identity): string {
    const { signer } = this;
    return signer.sign({ aud: 'personal', sub: identity.userId, identity: identity.id });
  }

  /** A token for a program that shows a personal one. However often it does, they belong to one session. */
  exchangePersonalToken(personalToken: string): Tokens | undefined {
    const claims = personalClaimsSchema.safeParse(this.signer.read(personalToken)).data;
    const identity = this.identities.find(({ id }) => id === claims?.identity);
    return identity && this.#renew(digestOf(personalToken), identity, '');
  }

  /** Refuses the request unless it carries an access token that is still good. */
  requireAccess(call: Call): Access {
    const access = this.#check(bearerOf(call), ['user', 'biz']);
    if (access) return access;
    throw new Refusal('UNAUTHORIZED', json({ error: 'invalid_token' }, 401));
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
      expiresInSeconds: this.#accessTokenSeconds,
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

export function bearerOf({ headers }: Call): string {
  return headers.authorization?.replace(/^Bearer /i, '') ?? '';
}

function digestOf(secret: string): string {
  return createHash('sha256').update(secret).digest('base64url');
}
