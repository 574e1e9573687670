import type { SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import type { ToolDenial } from '#shared/chat-session/tool-denial.ts';
import {
  createRuntimeInteractionDenial,
  type SettledInteraction,
} from './interaction-settlement.ts';

/** What the agent is told instead of a result. Undefined when the person has said yes. */
export function readInteractionDenial(resolution: SettledInteraction): ToolDenial | undefined {
  const { approved, denial, interrupt, reasonCode, settlementReason, message = '' } = resolution;
  if (approved) return undefined;
  if (denial) return denial;
  const words = message.trim()
    ? `They say: ${message.trim()}`
    : 'Do not try another way to the same end. Go on without it, or ask what they want instead.';
  return createRuntimeInteractionDenial({
    settlementReason,
    reasonCode,
    interrupt,
    userMessage: `The user refused this call, so it was not made. ${words}`,
    unresolvedMessage: 'Nobody has answered before the turn ended, so the call was not made.',
  });
}

export function projectDenialToDovriSdkResult({
  reasonCode,
  message,
  interrupt,
}: ToolDenial): SdkPermissionResult {
  const told = reasonCode ? `[${reasonCode}] ${message}` : message;
  return { behavior: 'deny', message: told, ...(interrupt && { interrupt }) };
}
