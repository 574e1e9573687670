import { randomBytes } from 'node:crypto';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import {
  mentionsSurrogate,
  surrogatePattern,
  surrogatePrefix,
} from '#shared/security/sensitive-checks.ts';
import {
  createReplacer,
  listStrings,
  mapSensitiveStrings,
  pairVariants,
  type Replacement,
  variantsOf,
} from './replace-strings.ts';
import { encryptSecret, open, type SealedSecret } from './sealed-secret.ts';
import type { VaultRepository } from './vault-repository.ts';

interface Entry extends SealedSecret {
  token: string;
  identity: string;
  scope: string;
  ruleId: string;
}

const maxRows = 2048;
const maxBytes = 8 * 1024 * 1024;
const invalidToken = 'Sensitive credential token is invalid or expired';

/** Holds the secrets behind surrogate tokens. A scope is a conversation, or a provisional name before that. */
export class SensitiveCredentialVault {
  readonly #repository: VaultRepository | undefined;
  readonly #entries = new Map<string, Entry>();
  readonly #loaded = new Set<string>();
  readonly #deleted = new Set<string>();
  /** A customer's name is often a folder's name and a password. The agent needs the path as it is. */
  readonly #keptFolders = new Set<string>();
  /** The tokens that stored messages mention, by scope and identity. */
  readonly #references = new Map<string, Set<string>>();

  constructor(deps: { repository?: VaultRepository } = {}) {
    this.#repository = deps.repository;
  }

  load(scope: string, identity: string): void {
    if (this.#deleted.has(scope)) throw mappingUnavailable('Conversation deleted');
    const key = keyOf(scope, identity);
    if (this.#loaded.has(key)) return;
    for (const { token, secret, ruleId } of useStorage(
      () => this.#repository?.read(identity, scope) ?? [],
    )) {
      this.cache(token, secret, identity, scope, ruleId);
    }
    this.#loaded.add(key);
  }

  cache(token: string, secret: string, identity: string, scope: string, ruleId = 'password'): void {
    this.#entries.set(token, { ...encryptSecret(secret), token, identity, scope, ruleId });
  }

  /** Issues a token that names the format. */
  seal(secret: string, identity: string, scope: string, format: string): string {
    const label =
      format
        .toLowerCase()
        .replaceAll(/[^a-z0-9]+/g, '-')
        .slice(0, 32) || 'secret';
    const token = `${surrogatePrefix}${label}:${randomBytes(12).toString('hex')}`;
    this.cache(token, secret, identity, scope, format);
    return token;
  }

  /** Stores the entries of both scopes under the target scope and moves them there. */
  bind(fromScope: string, toScope: string, identity: string): void {
    this.load(toScope, identity);
    const entries = this.#list(undefined, identity).filter(
      ({ scope }) => scope === fromScope || scope === toScope,
    );
    if (entries.length === 0) return;
    const bytes = entries.reduce((sum, { ciphertext }) => sum + ciphertext.length, 0);
    if (entries.length > maxRows || bytes > maxBytes)
      throw new CodedError('SENSITIVE_STORAGE_UNAVAILABLE');
    const rows = entries.map((entry) => ({
      token: entry.token,
      secret: open(entry),
      ruleId: entry.ruleId,
    }));
    useStorage(() => this.#repository?.write(identity, toScope, rows));
    for (const entry of entries) entry.scope = toScope;
  }

  /** Returns a copy of the value whose tokens belong to the new conversation. */
  fork<Value>(value: Value, fromScope: string, toScope: string, identity: string): Value {
    if (fromScope === toScope) throw new Error('Sensitive fork requires a new conversation');
    try {
      this.load(fromScope, identity);
      this.restore(value, fromScope, identity);
      const texts = listStrings(value);
      const pairs = this.#list(fromScope, identity)
        .filter(({ token }) => texts.some((text) => occursIn(text, token)))
        .flatMap((entry) =>
          pairVariants(entry.token, this.seal(open(entry), identity, toScope, entry.ruleId)),
        );
      const copy = mapSensitiveStrings(value, createReplacer(pairs));
      this.bind(toScope, toScope, identity);
      return copy;
    } catch (error) {
      this.discard(toScope);
      throw error;
    }
  }

  /** Returns the token and secret pairs of a text. Throws if it holds a token that is damaged or unknown. */
  restorationLiterals(text: string, scope: string, identity: string): Replacement[] {
    if (mentionsSurrogate(text.replaceAll(surrogatePattern, '')))
      throw mappingUnavailable(invalidToken);
    const found = Array.from(text.matchAll(surrogatePattern), ([token]) =>
      decodeURIComponent(token),
    );
    const referenced = [...(this.#references.get(keyOf(scope, identity)) ?? [])].filter((token) =>
      occursIn(text, token),
    );
    return [...new Set([...found, ...referenced])].flatMap((token) => {
      const entry = this.#entries.get(token);
      if (entry?.identity !== identity) throw mappingUnavailable(invalidToken);
      return entry.scope === scope ? pairVariants(token, open(entry)) : [];
    });
  }

  /** Puts the scope's secrets back into the value. The scope must be loaded. */
  restore<Value>(value: Value, scope: string, identity: string): Value {
    return mapSensitiveStrings(value, (text) =>
      createReplacer(this.restorationLiterals(text, scope, identity))(text),
    );
  }

  restoreTextForDisplay(text: string, scope: string, identity: string): { text: string } {
    this.load(scope, identity);
    return { text: this.restore(text, scope, identity) };
  }

  /** Makes `redact` leave the paths in a task's folder readable. */
  keepFolder(folder: string): void {
    this.#keptFolders.add(folder);
  }

  /** Replaces the known secrets by their tokens. Without a scope, it covers every conversation. */
  redact<Value>(value: Value, scope?: string, identity?: string): Value {
    if (scope !== undefined && identity !== undefined) this.load(scope, identity);
    const entries = this.#list(scope, identity);
    if (entries.length === 0) return value;
    const pairs = entries.flatMap((entry) => pairVariants(open(entry), entry.token));
    // Tokens map to themselves, so that a secret inside one is not replaced there.
    const kept = [...this.#entries.keys(), ...this.#keptFolders].flatMap((text) =>
      pairVariants(text, text),
    );
    return mapSensitiveStrings(value, createReplacer([...pairs, ...kept]));
  }

  /** Returns the position from which a growing text may be the beginning of a secret, or else its length. */
  findUnfinishedSecret(text: string, scope: string, identity: string): number {
    const secrets = this.#list(scope, identity).flatMap((entry) => variantsOf(open(entry)));
    // The position moves back until it cuts no secret, whether complete or only begun.
    for (let end = text.length; ;) {
      const earliest = Math.min(
        end,
        ...secrets.map((secret) => findStartAcross(text, secret, end)),
      );
      if (earliest === end) return end;
      end = earliest;
    }
  }

  /** Blanks the issued tokens and keeps every offset. */
  maskIssuedTokens(text: string): string {
    return text.replaceAll(surrogatePattern, (token) =>
      this.#entries.has(decodeURIComponent(token)) ? ' '.repeat(token.length) : token,
    );
  }

  projectionMetadata(value: unknown, scope: string, knownSurrogates: readonly string[] = []) {
    const entries = this.#list(scope);
    const text = entries.length > 0 ? JSON.stringify(value) : '';
    const used = entries.filter(
      ({ token }) => knownSurrogates.includes(token) || occursIn(text, token),
    );
    if (!used[0]) return {};
    const surrogates = used.map(({ token }) => token);
    return { sensitiveProtection: { identityHash: sha256Hex(used[0].identity), surrogates } };
  }

  /** Returns a key that changes whenever the scope's tokens do. */
  projectionMetadataCacheKey(scope: string): string {
    return this.listTokens(scope).join();
  }

  listTokens(scope: string): string[] {
    return this.#list(scope).map(({ token }) => token);
  }

  registerExpiredReferences(tokens: readonly string[], scope: string, identity: string): void {
    const key = keyOf(scope, identity);
    if (tokens.length > 0)
      this.#references.set(key, new Set([...(this.#references.get(key) ?? []), ...tokens]));
  }

  hasScope(scope: string): boolean {
    return this.#list(scope).length > 0;
  }

  discard(scope: string): void {
    for (const token of this.listTokens(scope)) this.#entries.delete(token);
  }

  /** Forgets a deleted conversation and erases its stored secrets. */
  deleteScope(scope: string): void {
    this.#repository?.erase(scope);
    this.#deleted.add(scope);
    this.discard(scope);
  }

  #list(scope?: string, identity?: string): Entry[] {
    return [...this.#entries.values()].filter(
      (entry) =>
        entry.scope === (scope ?? entry.scope) && entry.identity === (identity ?? entry.identity),
    );
  }
}

/** Returns where a secret begins that would reach past `position`, or else `position`. */
function findStartAcross(text: string, secret: string, position: number): number {
  for (let start = Math.max(0, position - secret.length + 1); start < position; start++) {
    if (text[start] === secret[0] && secret.startsWith(text.slice(start, start + secret.length)))
      return start;
  }
  return position;
}

function keyOf(scope: string, identity: string): string {
  return JSON.stringify([scope, identity]);
}

function occursIn(text: string, token: string): boolean {
  return variantsOf(token).some((variant) => text.includes(variant));
}

function mappingUnavailable(reason: string): CodedError {
  const code = 'SENSITIVE_MAPPING_UNAVAILABLE';
  return new CodedError(code, { message: `${code}: ${reason}` });
}

/** Drops the cause of a failure, because a parser's error may quote the secrets. */
function useStorage<Result>(work: () => Result): Result {
  try {
    return work();
  } catch {
    throw new CodedError('SENSITIVE_STORAGE_UNAVAILABLE');
  }
}
