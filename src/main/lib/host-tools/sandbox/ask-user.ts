import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';

export interface SandboxQuestion {
  subChatId: string;
  toolName: string;
  input: Record<string, unknown>;
  description: ApprovalDescription;
}

/** Shows an approval card and resolves with its settlement. `signal` withdraws the card. */
export type AskUser = (
  question: SandboxQuestion,
  signal: AbortSignal,
) => Promise<SettledInteraction>;
