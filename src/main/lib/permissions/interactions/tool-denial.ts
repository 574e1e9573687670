import type { SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import { explainRefusal, plainRefusal, type ToolDenial } from '#shared/chat-session/tool-denial.ts';
import {
  createRuntimeInteractionDenial,
  type SettledInteraction,
  type SettlementReason,
} from './interaction-settlement.ts';

const unresolvedMessages: Partial<Record<SettlementReason, string>> = {
  'timed-out': 'Nobody answered in time, so the call was not made. Continue without it.',
  undeliverable:
    'This task runs unattended and nobody can answer, so the call was not made. Continue without it.',
};

const sdkDenialKinds = {
  'user-rejected': 'user-rejected',
  'policy-blocked': 'permission-rule',
  'interaction-unresolved': 'cancelled',
} as const;

/** Returns the denial that the agent gets in place of a result, or undefined if the call was approved. */
export function readInteractionDenial(resolution: SettledInteraction): ToolDenial | undefined {
  const { approved, denial, interrupt, reasonCode, settlementReason, message } = resolution;
  if (approved) return undefined;
  // The user's answer alone does not tell the agent what it means for the call.
  if (denial && denial.kind !== 'user-rejected') return denial;
  return createRuntimeInteractionDenial({
    settlementReason,
    reasonCode,
    interrupt,
    userMessage: explainRefusal(message === plainRefusal ? '' : message),
    unresolvedMessage:
      unresolvedMessages[settlementReason] ??
      'Nobody has answered before the turn ended, so the call was not made.',
  });
}

/** Formats a denial as a tool's error text. Pages read the reason code at its start. */
export function formatToolDenial({ reasonCode, message }: ToolDenial): string {
  return reasonCode ? `[${reasonCode}] ${message}` : message;
}

export function projectDenialToDovriSdkResult(denial: ToolDenial): SdkPermissionResult {
  const { kind, interrupt } = denial;
  return {
    behavior: 'deny',
    message: formatToolDenial(denial),
    toolDenialKind: interrupt ? 'interrupted' : sdkDenialKinds[kind],
    ...(interrupt && { interrupt }),
    ...(kind === 'user-rejected' && { decisionClassification: 'user_reject' }),
  };
}
