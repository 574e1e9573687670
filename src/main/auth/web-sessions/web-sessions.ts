import * as z from 'zod';
import type { AuthUser } from '#main/auth/credential/credential.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IsCurrent, PartitionCleaner } from './partition-cleaner.ts';
import { type MarketSessionTargets, targetsOf } from './session-targets.ts';

interface WebSessionsDeps {
  cleaner: PartitionCleaner;
  getUser: () => Pick<AuthUser, 'id' | 'orgId'> | undefined;
  log: CategoryLogger;
}

interface PremiumClearOptions {
  isSessionCurrent?: IsCurrent;
  /** The sign-in round whose session is cleared. It defaults to the latest one. */
  loginGenerationAtStart?: number;
  wipeAllCookies?: boolean;
}

/** Names the account whose web sessions the main partition holds. */
const mainPartitionAccountSetting = defineSetting({
  key: 'internal:enterpriseMarketAccountHash',
  schema: z.string(),
  default: '',
  scope: 'device',
});

/** Ends an account's sign-ins on embedded web pages, so that they never pass to the next account. */
export class WebSessions {
  readonly #deps: WebSessionsDeps;
  readonly #logoutClearings = new Set<Promise<unknown>>();
  readonly #preparations = new KeyedMutex();
  readonly #premiumUrls = new Set<string>();
  #premiumRound = 0;

  constructor(deps: WebSessionsDeps) {
    this.#deps = deps;
  }

  /** Clears the partition at sign-out, including the pages of a premium sign-in. */
  clearForLogout(targets: MarketSessionTargets, reason: string): Promise<boolean> {
    const premium = targetsOf([...this.#premiumUrls]);
    const storageOrigins = [...new Set([...targets.storageOrigins, ...premium.storageOrigins])];
    const clearing = this.#deps.cleaner
      .clearMainPartitionForLogout({ ...targets, storageOrigins }, reason)
      .finally(() => this.#logoutClearings.delete(clearing));
    this.#logoutClearings.add(clearing);
    return clearing;
  }

  /**
   * Removes what another account has left in the main partition. Call it before a page opens there. Rejects if that fails,
   * because the page could show the other account's data.
   */
  prepareForAccount(): Promise<void> {
    return this.#preparations.run('', async () => {
      while (this.#logoutClearings.size > 0) await Promise.allSettled(this.#logoutClearings);
      const hash = this.resolveCurrentAccountHash();
      const stored = getSetting(mainPartitionAccountSetting);
      if (!hash || stored === hash) return;
      await this.#deps.cleaner.clearMainPartition(stored ? 'account_changed' : 'account_unknown');
      setSetting(mainPartitionAccountSetting, hash);
    });
  }

  resolveCurrentAccountHash(): string | null {
    try {
      const user = this.#deps.getUser();
      return user?.id ? sha256Hex(`${user.id}|${user.orgId ?? ''}`) : null;
    } catch (error) {
      this.#deps.log.warn('Failed to resolve current account hash', { error: errorMessage(error) });
      return null;
    }
  }

  /** Starts a premium sign-in round, which stops the clearings of earlier ones. */
  beginPremiumLoginRound(): number {
    // The page leaves cookies of somebody who may not be the account that has used the partition.
    setSetting(mainPartitionAccountSetting, '');
    return ++this.#premiumRound;
  }

  /** Notes a sign-in page for the next clearing. Throws if the address is invalid. */
  rememberPremiumLoginUrl(url: string): void {
    this.#premiumUrls.add(new URL(url).href);
  }

  async clearPremiumLoginSession(
    reason: string,
    options: PremiumClearOptions = {},
  ): Promise<boolean> {
    const { cleaner, log } = this.#deps;
    const { isSessionCurrent, loginGenerationAtStart = this.#premiumRound } = options;
    const isCurrent = (): boolean =>
      isSessionCurrent?.() !== false && this.#premiumRound === loginGenerationAtStart;
    if (!isCurrent()) {
      log.info('Skip premium login session clear: a new login round started after cleanup began', {
        loginGenerationAtStart,
        loginGeneration: this.#premiumRound,
      });
      return false;
    }
    const targets = targetsOf([...this.#premiumUrls]);
    let isCleared =
      targets.cookieUrls.length === 0 ||
      (await cleaner.clearEnterpriseMarketSession(targets, reason, isCurrent));
    if (options.wipeAllCookies) {
      if (!isCurrent()) {
        log.info('Skip full cookie wipe: a new login round started during scoped cleanup');
        return false;
      }
      isCleared = (await cleaner.clearAllMainPartitionCookies(reason, isCurrent)) && isCleared;
    }
    if (!isCurrent() || !isCleared) return false;
    this.#premiumUrls.clear();
    return true;
  }
}
