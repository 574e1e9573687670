import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';

/** The identity under which a memory operation started. It ends when the operation no longer runs under that identity. */
export class AwarenessIdentityContext extends Lease {
  /** Null where all accounts share the memory. The context then checks nothing. */
  readonly scope: Readonly<LocalIdentityScope> | null;
  /** Whether each identity has a memory of its own. */
  readonly isIdentityMode: boolean;

  constructor(isIdentityMode = IS_LOCAL_IDENTITY_PHASE1A) {
    const scope = isIdentityMode ? getChatIdentityScope() : undefined;
    super({ assertCurrent: () => isIdentityMode && assertCalledUnder(scope) });
    this.scope = scope ? Object.freeze({ ...scope }) : null;
    this.isIdentityMode = isIdentityMode;
  }

  matches({ scope }: AwarenessIdentityContext): boolean {
    if (!this.scope || !scope) return this.scope === scope;
    return isSameIdentityScope(this.scope, scope);
  }
}

function assertCalledUnder(scope: LocalIdentityScope | undefined): void {
  if (!scope) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  assertLocalIdentityScope(scope);
  const current = getChatIdentityScope();
  if (!current || !isSameIdentityScope(current, scope)) {
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }
}
