import type { SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import type { InteractionResolution } from './interaction-coordinator.ts';

/** Why a tool call did not run, in words for the model. */
export interface ToolDenial {
  kind: 'user-rejected' | 'policy-blocked' | 'interaction-unresolved';
  message: string;
  reasonCode: string;
}

const sdkKinds = {
  'user-rejected': 'user-rejected',
  'policy-blocked': 'permission-rule',
  'interaction-unresolved': 'cancelled',
} as const;

/** Undefined when the person has said yes. */
export function createInteractionDenial({
  approved,
  settlementReason,
  message,
}: InteractionResolution): ToolDenial | undefined {
  if (approved) return undefined;
  if (settlementReason === 'cancelled') {
    return {
      kind: 'interaction-unresolved',
      message: 'Nobody has answered before the turn ended, so the call was not made.',
      reasonCode: 'interaction.cancelled',
    };
  }
  const words = message?.trim()
    ? `They say: ${message.trim()}`
    : 'Do not try another way to the same end. Go on without it, or ask what they want instead.';
  return {
    kind: 'user-rejected',
    message: `The user refused this call, so it was not made. ${words}`,
    reasonCode: 'interaction.user-rejected',
  };
}

export function projectDenialToDovriSdkResult({
  kind,
  message,
  reasonCode,
}: ToolDenial): SdkPermissionResult {
  return {
    behavior: 'deny',
    message: `[${reasonCode}] ${message}`,
    toolDenialKind: sdkKinds[kind],
    ...(kind === 'user-rejected' ? { decisionClassification: 'user_reject' } : {}),
  };
}
