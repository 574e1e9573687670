import { sha256Hex } from '#main/lib/system/digest.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord } from '#shared/json.ts';

export interface BrowserAgentPreference {
  /** The user has agreed that agents may use the system's browser. */
  authorized: boolean;
  enabled: boolean;
}

interface Deps {
  isAgentMode: () => boolean;
  getAccountId: () => string | undefined;
  /** Returns whose setting it is. One that all accounts share has no owner, and holds an entry for each of them. */
  requireOwner: () => LocalIdentityScope | undefined;
  read: () => unknown;
  write: (value: Record<string, unknown>) => void;
}

/** Stores what each account has chosen for the browser agent. */
export class BrowserAgentPreferences {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns that everything is off if the preference is missing or cannot be read. */
  readPreference(): BrowserAgentPreference {
    const { isAgentMode, getAccountId, requireOwner, read } = this.#deps;
    const off = { authorized: false, enabled: false };
    try {
      const accountId = getAccountId();
      if (!isAgentMode() || !accountId) return off;
      const stored = read();
      const all = isRecord(stored) ? stored : {};
      const entry = requireOwner() ? all : all[sha256Hex(accountId)];
      if (!isRecord(entry)) return off;
      return { authorized: entry.authorized === true, enabled: entry.enabled === true };
    } catch {
      return off;
    }
  }

  writePreference(preference: BrowserAgentPreference): void {
    const { isAgentMode, getAccountId, requireOwner, read, write } = this.#deps;
    const accountId = getAccountId();
    if (!isAgentMode() || !accountId) {
      throw new Error('Browser agent is unavailable for this account');
    }
    if (requireOwner()) {
      write({ ...preference });
      return;
    }
    const stored = read();
    const others = isRecord(stored) && !Array.isArray(stored) ? stored : {};
    write({ ...others, [sha256Hex(accountId)]: preference });
  }
}
