import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';

export const usageFailureTexts: FailureTexts = {
  NETWORK: 'usage.unreachable',
  SERVER_ERROR: 'usage.unreachable',
  ACCOUNT_CHANGED: 'failure.identityChanged',
  ACCOUNT_UNAVAILABLE: 'failure.signedOut',
};
