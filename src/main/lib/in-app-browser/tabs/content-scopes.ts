import { CodedError } from '#shared/errors.ts';

interface ContentScope {
  /** Names what registered the scope, such as a document. */
  sourceId: string;
  /** The id of the window that shows the content. */
  owner: number;
  /** Returns whether the owner is still valid. */
  current: () => boolean;
  inline: boolean;
}

type Release = (scopeId: string) => void;

const maxIdLength = 200;

/** Knows the sessions whose pages belong to embedded content. Only that content opens and closes them. */
export class BrowserContentScopeRegistry {
  readonly #scopes = new Map<string, ContentScope>();

  register(
    scopeId: string,
    sourceId: string,
    owner: number,
    current: () => boolean,
    inline = false,
  ): void {
    if (!scopeId || scopeId.length > maxIdLength || !current()) {
      throw new CodedError('BROWSER_SCOPE_UNAVAILABLE', {
        message: 'Browser content scope is unavailable',
      });
    }
    const existing = this.#scopes.get(scopeId);
    if (existing && (existing.owner !== owner || existing.sourceId !== sourceId)) {
      throw new CodedError('BROWSER_SCOPE_OWNED', {
        message: 'Browser content scope is already owned',
      });
    }
    this.#scopes.set(scopeId, { sourceId, owner, current, inline });
  }

  has(scopeId: string): boolean {
    return this.#scopes.has(scopeId);
  }

  isInline(scopeId: string): boolean {
    return this.#scopes.get(scopeId)?.inline ?? false;
  }

  ownerOf(scopeId: string): number | undefined {
    return this.#scopes.get(scopeId)?.owner;
  }

  ids(): string[] {
    return Array.from(this.#scopes.keys());
  }

  allows(scopeId: string, owner: number): boolean {
    const scope = this.#scopes.get(scopeId);
    if (scope?.owner !== owner) return false;
    try {
      return scope.current();
    } catch {
      return false;
    }
  }

  /** Removes the scope after `release` has run. If that throws, the scope stays. */
  release(scopeId: string, release: Release): void {
    if (!this.#scopes.has(scopeId)) return;
    release(scopeId);
    this.#scopes.delete(scopeId);
  }

  releaseSource(sourceId: string, release: Release): void {
    for (const [scopeId, scope] of this.#scopes) {
      if (scope.sourceId === sourceId) this.release(scopeId, release);
    }
  }

  /** Releases everything of the scope's source if its owner is no longer valid. */
  releaseStale(scopeId: string, release: Release): void {
    const scope = this.#scopes.get(scopeId);
    if (scope && !this.allows(scopeId, scope.owner)) this.releaseSource(scope.sourceId, release);
  }
}
