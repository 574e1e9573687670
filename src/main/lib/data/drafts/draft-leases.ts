import type { Dispose } from '#shared/async/disposable.ts';
import type { AuthContextChange } from '#shared/auth-events.ts';

/** The window from which a draft is used. */
export interface DraftWindow {
  /** Tells windows apart. It stays the same when the page reloads. */
  id: string;
  /** Windows with the same storage id share their drafts. */
  storageId: string;
  isClosed(): boolean;
}

/** What leases need from the account manager. */
export interface DraftAccounts {
  onAuthContextChanged(listener: (change: Pick<AuthContextChange, 'reason'>) => void): Dispose;
  getBusinessIdentityReadiness(): { boundaryKey?: string | null; state: string };
  getCalibratedOrInheritedAccountId(): string | null | undefined;
}

/** Binds a draft to one window and one sign-in. Holders compare leases by identity. */
export interface DraftLease {
  window: DraftWindow;
  boundaryKey: string | undefined;
}

/** Keeps at most one lease per draft, and revokes them when the sign-in changes. */
export class DraftLeases {
  readonly #getAccounts: () => DraftAccounts | undefined;
  readonly #leases = new Map<string, DraftLease>();
  #observed: { accounts: DraftAccounts; unsubscribe: Dispose } | undefined;

  constructor(getAccounts: () => DraftAccounts | undefined) {
    this.#getAccounts = getAccounts;
  }

  get(subChatId: string): DraftLease | undefined {
    this.#observeAuthContext();
    return this.#leases.get(subChatId);
  }

  /** Returns the window's lease on the draft, taking it over from another window if necessary. */
  bind(subChatId: string, window: DraftWindow): DraftLease {
    const held = this.get(subChatId);
    if (held?.window.id === window.id && !held.window.isClosed()) return held;
    const boundaryKey = this.#observed?.accounts.getBusinessIdentityReadiness().boundaryKey;
    const lease = { window, boundaryKey: boundaryKey ?? undefined };
    this.#leases.set(subChatId, lease);
    return lease;
  }

  revoke(subChatId: string): void {
    this.#leases.delete(subChatId);
  }

  /** Follows the current account manager. Leases taken under an earlier one are revoked. */
  #observeAuthContext(): void {
    const accounts = this.#getAccounts();
    if (accounts === this.#observed?.accounts) return;
    this.#observed?.unsubscribe();
    this.#leases.clear();
    this.#observed = accounts && {
      accounts,
      unsubscribe: accounts.onAuthContextChanged(({ reason }) => {
        // A new display name changes nothing about who owns a draft.
        if (reason === 'profile-update') return;
        for (const [subChatId, lease] of this.#leases) {
          const isKept = reason === 'credential-refresh' && survivesRefresh(lease, accounts);
          if (!isKept) this.revoke(subChatId);
        }
      }),
    };
  }
}

function survivesRefresh({ boundaryKey }: DraftLease, accounts: DraftAccounts): boolean {
  if (boundaryKey === undefined) return Boolean(accounts.getCalibratedOrInheritedAccountId());
  const readiness = accounts.getBusinessIdentityReadiness();
  return readiness.boundaryKey === boundaryKey && readiness.state !== 'unavailable';
}
