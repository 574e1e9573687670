import type {
  DeliveryError,
  DeliveryOutcome,
  DeliveryReceipt,
} from '../framework/plugins/reply-records.ts';

type PartOutcome = NonNullable<DeliveryOutcome['parts']>[number];

const unknownError: DeliveryError = {
  code: 'weixin_delivery_failed',
  message: 'WeChat message delivery failed.',
  retryable: true,
};

/** Collects what became of the parts of one reply. */
export class DeliveryRecord {
  readonly receipts: DeliveryReceipt[] = [];
  readonly parts: PartOutcome[] = [];
  readonly #userId: string;
  readonly #sends: UnconfirmedSends;

  constructor(userId: string, sends: UnconfirmedSends) {
    this.#userId = userId;
    this.#sends = sends;
  }

  recordPartReceipt(
    partId: string,
    platformMessageId: string,
    deliveryStatus: 'confirmed' | 'unconfirmed' = 'confirmed',
  ): void {
    const isConfirmed = deliveryStatus === 'confirmed';
    this.keep({
      channelId: 'weixin',
      platformMessageId,
      platformConversationId: this.#userId,
      partId,
      timestamp: Date.now(),
      ...(!isConfirmed && { deliveryStatus: 'unconfirmed' as const }),
    });
    this.#sends.count(isConfirmed);
  }

  /** Records a part that reached the user with an earlier attempt. */
  keep(receipt: DeliveryReceipt): void {
    this.receipts.push(receipt);
    this.parts.push({ partId: receipt.partId ?? '', status: 'sent', receipts: [receipt] });
  }

  recordFailure(partId: string, error: DeliveryError): void {
    this.parts.push({ partId, status: 'failed', receipts: [], error });
  }

  toOutcome(): DeliveryOutcome {
    return combinePartOutcomes(this.receipts, this.parts);
  }
}

interface AlertDeps {
  /** How many sends in a row go unconfirmed before the alert. */
  threshold: number;
  alert: (count: number) => void;
}

/** Raises an alert once for each run of sends that the service accepted without confirming them. */
export class UnconfirmedSends {
  readonly #deps: AlertDeps;
  #count = 0;

  constructor(deps: AlertDeps) {
    this.#deps = deps;
  }

  count(isConfirmed: boolean): void {
    this.#count = isConfirmed ? 0 : this.#count + 1;
    if (this.#count === this.#deps.threshold) this.#deps.alert(this.#count);
  }
}

export function combinePartOutcomes(
  receipts: DeliveryReceipt[],
  parts: PartOutcome[],
): DeliveryOutcome {
  if (parts.length === 0) {
    const reason = 'empty_presentation';
    return { status: 'suppressed', receipts: [], reason, retry: { strategy: 'none' } };
  }
  const failed = parts.filter(({ status }) => status === 'failed');
  if (failed.length === 0) return { status: 'sent', receipts, parts };
  const error = failed.find((part) => part.error)?.error ?? unknownError;
  const retryFailed = { strategy: 'retry-failed-parts' } as const;
  if (receipts.length > 0) {
    return { status: 'partial_failed', receipts, parts, error, retry: retryFailed };
  }
  const retry = error.retryable ? retryFailed : ({ strategy: 'none' } as const);
  return { status: 'failed', receipts: [], parts, error, retry };
}
