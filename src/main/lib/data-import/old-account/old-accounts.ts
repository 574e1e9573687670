import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import type { VerifiedAccount } from '#main/auth/auth-manager.ts';
import { isPersonalIdentityKey } from '#main/auth/identity/identity-key.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { prepared } from '#main/lib/data/db/database.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { OldAccountAuthResult, OldAccountOffer } from '#shared/data-import/old-account.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  broadcastOldAccountAuthResult,
  describeFailure,
  getSafeErrorResponseDetail,
} from './sign-in-result.ts';

const signInTimeoutMs = 15 * 60_000;

interface Deps {
  /** Has the user sign in with another account, which does not become the current one. */
  verify: (
    signal: AbortSignal,
    onRefused: (response: Response) => void,
  ) => Promise<VerifiedAccount>;
  log: CategoryLogger;
}

/**
 * Lets users prove that another account is theirs, so that its work on this computer can come into the current one. The work
 * of an organisation's member stays with the organisation.
 */
export class OldAccounts {
  readonly #deps: Deps;
  #attempt: AbortController | undefined;
  #verified: VerifiedAccount | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** The account that the user has signed in with. */
  get verified(): VerifiedAccount | undefined {
    return this.#verified;
  }

  getOffer(): OldAccountOffer {
    if (this.#attempt) return 'waiting';
    return hasOtherAccounts(requireChatIdentityScope().identityKey) ? 'offered' : 'hidden';
  }

  /** Opens the sign-in page, and tells the window how that has ended unless it was cancelled. */
  async signIn(window: Pick<ShellWindow, 'isClosed' | 'page'>): Promise<void> {
    this.forget();
    const attempt = new AbortController();
    this.#attempt = attempt;
    const timer = setTimeout(() => attempt.abort(cancellation()), signInTimeoutMs);
    const { log } = this.#deps;
    let result: OldAccountAuthResult;
    let account: VerifiedAccount | undefined;
    try {
      account = await this.#deps.verify(attempt.signal, (response) => void this.#report(response));
      const refusal = findRefusal(account);
      result = refusal
        ? { success: false, error: t(refusal) }
        : { success: true, info: toInfo(account) };
    } catch (error) {
      result = { success: false, error: describeFailure(error, t) };
    } finally {
      clearTimeout(timer);
    }
    if (this.#attempt !== attempt) return;
    this.#attempt = undefined;
    if (result.success) this.#verified = account;
    broadcastOldAccountAuthResult(result, { windows: [window], log });
  }

  /** Cancels the sign-in, or forgets who has signed in. */
  forget(): void {
    this.#attempt?.abort(cancellation());
    this.#attempt = undefined;
    this.#verified = undefined;
  }

  async #report(response: Response): Promise<void> {
    const detail = await getSafeErrorResponseDetail(response);
    this.#deps.log.warn('Sign-in service refused a request', {
      ...detail,
      status: response.status,
    });
  }
}

/** Returns whether personal accounts other than this one have tasks on this computer. */
export function hasOtherAccounts(identityKey: string): boolean {
  return prepared<{ owner: string }>(
    'SELECT DISTINCT identity_key AS owner FROM chats WHERE identity_key <> $identityKey',
  )
    .all({ identityKey })
    .some(({ owner }) => isPersonalIdentityKey(owner) && hasTasks(owner));
}

function hasTasks(identityKey: string): boolean {
  const find = prepared(
    `SELECT 1 FROM chats
     WHERE identity_key = $identityKey AND chat_type = 'task' AND deleted_at IS NULL LIMIT 1`,
  );
  return find.get({ identityKey }) !== undefined;
}

function findRefusal({ identityKey }: VerifiedAccount) {
  if (identityKey === requireChatIdentityScope().identityKey) return 'oldAccount.refused.current';
  if (!isPersonalIdentityKey(identityKey)) return 'oldAccount.refused.organization';
  return hasTasks(identityKey) ? undefined : 'oldAccount.refused.empty';
}

function toInfo({
  user,
  plan,
}: VerifiedAccount): (OldAccountAuthResult & { success: true })['info'] {
  const expiresAt = plan?.expiresAt;
  return {
    userId: user.id,
    username: user.name,
    email: user.email ?? '',
    tier: plan?.tier ?? '',
    planTierName: plan?.names[getLanguage()] ?? '',
    subscriptionExpiresAt: expiresAt === undefined || expiresAt === null ? null : String(expiresAt),
  };
}

function cancellation(): AuthError {
  return new AuthError('LOGIN_CANCELLED', 'Sign-in with an old account was cancelled');
}

let oldAccounts: OldAccounts | undefined;

export function getOldAccounts(): OldAccounts {
  oldAccounts ??= new OldAccounts({
    verify: (signal, onRefused) => getAuthManagerV2().verifyOtherAccount({ signal, onRefused }),
    log: createCategoryLogger('DataImport'),
  });
  return oldAccounts;
}
