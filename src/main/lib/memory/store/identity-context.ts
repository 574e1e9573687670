import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';

/** The identity under which a memory operation started. */
export class AwarenessIdentityContext {
  /** Null where all accounts share the memory. The context then checks nothing. */
  readonly scope: Readonly<LocalIdentityScope> | null;
  /** Whether each identity has a memory of its own. */
  readonly isIdentityMode: boolean;

  constructor(isIdentityMode = IS_LOCAL_IDENTITY_PHASE1A) {
    const scope = isIdentityMode ? getChatIdentityScope() : undefined;
    this.scope = scope ? Object.freeze({ ...scope }) : null;
    this.isIdentityMode = isIdentityMode;
  }

  /** Throws unless the captured identity is active and the calling operation runs under it. */
  assertCurrent(): void {
    if (!this.isIdentityMode) return;
    if (!this.scope) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    assertLocalIdentityScope(this.scope);
    const current = getChatIdentityScope();
    if (!current || !isSameIdentityScope(current, this.scope)) {
      throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    }
  }

  matches({ scope }: AwarenessIdentityContext): boolean {
    if (!this.scope || !scope) return this.scope === scope;
    return isSameIdentityScope(this.scope, scope);
  }
}
