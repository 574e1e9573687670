import type { AccountUsage, CreditAlertSettings } from '#shared/account/usage.ts';

export const CREDIT_ALERT_RECOVERY_MS = 5 * 60_000;
export const CREDIT_ALERT_COOLDOWN_MS = 6 * 60 * 60_000;

/** Without a threshold of the user's own, the warning comes when this share of the quota is left. */
const defaultThresholdShare = 0.1;

interface CreditSample {
  status: 'available' | 'unavailable';
  remaining: number;
  /** Names the account and identity that the sample belongs to. */
  scope: string;
  observedAt: number;
}

interface CreditAlertConfiguration {
  creditEnabled: boolean;
  creditThreshold: number;
}

/** Decides when to warn of low credits: once, and again only after a lasting recovery and a cooldown. */
export class CreditAlertState {
  #key = '';
  #warned = false;
  #warnedAt = 0;
  #recoverySince: number | undefined;
  #recovered = false;

  /** Returns true if a warning must be raised now. */
  observe(sample: CreditSample, configuration: CreditAlertConfiguration): boolean {
    const { status, remaining, scope, observedAt } = sample;
    if (!configuration.creditEnabled || status !== 'available' || !Number.isFinite(remaining)) {
      return false;
    }
    this.#configure(scope, configuration);
    if (!Number.isFinite(observedAt)) return false;
    const isLow = remaining <= configuration.creditThreshold;
    if (!isLow && this.#warned) {
      this.#recoverySince ??= observedAt;
      this.#recovered ||= observedAt - this.#recoverySince >= CREDIT_ALERT_RECOVERY_MS;
    }
    if (this.#recovered && observedAt - this.#warnedAt >= CREDIT_ALERT_COOLDOWN_MS) {
      this.#warned = false;
    }
    if (!isLow) return false;
    this.#forgetRecovery();
    if (this.#warned) return false;
    this.#warned = true;
    this.#warnedAt = observedAt;
    return true;
  }

  #configure(scope: string, { creditEnabled, creditThreshold }: CreditAlertConfiguration): void {
    const key = JSON.stringify([scope, creditEnabled, creditThreshold]);
    if (key === this.#key) return;
    this.#key = key;
    this.#warned = false;
    this.#forgetRecovery();
  }

  #forgetRecovery(): void {
    this.#recoverySince = undefined;
    this.#recovered = false;
  }
}

/** Turns a usage record into the latch's arguments. An account without a limit has nothing to run out of. */
export function readCreditSample(
  { userQuota, addOnQuota, availableCredits }: AccountUsage,
  { creditEnabled, creditThreshold }: CreditAlertSettings,
  observation: Pick<CreditSample, 'scope' | 'observedAt'>,
): [CreditSample, CreditAlertConfiguration] {
  const own = userQuota?.remaining ?? availableCredits;
  const status = own === undefined ? 'unavailable' : 'available';
  const remaining = (own ?? 0) + (addOnQuota?.remaining ?? 0);
  const threshold = creditThreshold ?? (userQuota?.total ?? 0) * defaultThresholdShare;
  return [
    { ...observation, status, remaining },
    { creditEnabled, creditThreshold: threshold },
  ];
}
