import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Grant {
  subChatId: string;
  /** The key that identifies the covered calls; see `coverageOf`. */
  coverage: string;
}

interface Session {
  identityScope: LocalIdentityScope;
  coverages: Set<string>;
}

/**
 * Remembers what the user has approved for the rest of a task. Grants end at sign-out and when the application
 * quits.
 */
export class SessionAutoAllow {
  readonly #log: CategoryLogger;
  readonly #sessions = new Map<string, Session>();
  readonly #enabled = new Emitter<Grant>();
  readonly onEnabled = this.#enabled.on;

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  enable(grant: Grant): void {
    const { subChatId, coverage } = grant;
    const coverages = this.#find(subChatId)?.coverages ?? new Set();
    const identityScope = requireChatIdentityScope();
    this.#sessions.set(subChatId, { identityScope, coverages: coverages.add(coverage) });
    this.#enabled.emit(grant);
  }

  isSessionAutoAllowEnabled({ subChatId, coverage }: Grant): boolean {
    return this.#find(subChatId)?.coverages.has(coverage) ?? false;
  }

  /** Clears the grants of one conversation, or of all. */
  clearSessionAutoAllow(subChatId?: string): void {
    if (subChatId !== undefined) {
      if (!this.#sessions.delete(subChatId)) return;
      this.#log.info('Session auto-allow cleared', { subChat: subChatId.slice(-8) });
    } else if (this.#sessions.size > 0) {
      this.#log.info('All session auto-allow cleared', { clearedCount: this.#sessions.size });
      this.#sessions.clear();
    }
  }

  #find(subChatId: string): Session | undefined {
    const session = this.#sessions.get(subChatId);
    const scope = requireChatIdentityScope();
    return session && isSameIdentityScope(session.identityScope, scope) ? session : undefined;
  }
}

export const sessionAutoAllow = new SessionAutoAllow(createCategoryLogger('Permissions'));
