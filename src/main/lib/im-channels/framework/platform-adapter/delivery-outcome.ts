import {
  DELIVERY_STATUSES,
  type DeliveryError,
  type DeliveryOutcome,
  type DeliveryReceipt,
} from '../plugins/reply-records.ts';

interface OutcomeIssue {
  code: string;
  message: string;
}

/** Lists what is wrong with an outcome. An empty list means that it is well formed. */
export function validateDeliveryOutcome(outcome: DeliveryOutcome): OutcomeIssue[] {
  const { status, error, reason, parts } = outcome;
  // Profile channels bring code of their own, so the record is not trusted to match its type.
  const receipts: unknown = outcome.receipts;
  const receiptCount = Array.isArray(receipts) ? receipts.length : 0;
  const isFailure = status === 'failed' || status === 'partial_failed';
  const hasError = error !== undefined || parts?.some((part) => part.error) === true;
  const checks: [code: string, isBroken: boolean, message: string][] = [
    [
      'invalid_delivery_status',
      !DELIVERY_STATUSES.includes(status),
      `未知投递状态：${String(status)}`,
    ],
    [
      'delivery_receipts_missing',
      !Array.isArray(receipts),
      'DeliveryOutcome.receipts 必须是数组。',
    ],
    [
      'sent_receipt_missing',
      status === 'sent' && receiptCount === 0,
      'sent 状态必须至少包含一条平台回执。',
    ],
    ['delivery_error_missing', isFailure && !hasError, `${status} 状态必须提供整体或 Part 错误。`],
    [
      'suppressed_reason_missing',
      status === 'suppressed' && !reason,
      'suppressed 状态必须说明抑制原因。',
    ],
  ];
  return checks.flatMap(([code, isBroken, message]) => (isBroken ? [{ code, message }] : []));
}

export function sentOutcome(receipts: DeliveryReceipt[]): DeliveryOutcome {
  return { status: 'sent', receipts };
}

/** Returns the outcome of a message of which nothing has reached the platform. */
export function failedOutcome(
  code: string,
  message: string,
  { retryable = true }: Partial<Pick<DeliveryError, 'retryable'>> = {},
): DeliveryOutcome {
  return {
    status: 'failed',
    receipts: [],
    error: { code, message, retryable },
    retry: { strategy: retryable ? 'retry-all' : 'none' },
  };
}
