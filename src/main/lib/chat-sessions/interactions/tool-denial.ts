import type { SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import type { InteractionResolution } from './interaction-coordinator.ts';

/** Why a tool call did not run. */
export interface ToolDenial {
  /** By which the pages tell a refusal from a failure. */
  reasonCode: 'interaction.user-rejected' | 'interaction.policy-blocked' | 'interaction.cancelled';
  /** For the model. */
  message: string;
}

/** Undefined when the person has said yes. */
export function createInteractionDenial({
  approved,
  settlementReason,
  message,
}: InteractionResolution): ToolDenial | undefined {
  if (approved) return undefined;
  if (settlementReason === 'cancelled') {
    return {
      reasonCode: 'interaction.cancelled',
      message: 'Nobody has answered before the turn ended, so the call was not made.',
    };
  }
  const words = message?.trim()
    ? `They say: ${message.trim()}`
    : 'Do not try another way to the same end. Go on without it, or ask what they want instead.';
  return {
    reasonCode: 'interaction.user-rejected',
    message: `The user refused this call, so it was not made. ${words}`,
  };
}

export function projectDenialToDovriSdkResult({
  reasonCode,
  message,
}: ToolDenial): SdkPermissionResult {
  return { behavior: 'deny', message: `[${reasonCode}] ${message}` };
}
