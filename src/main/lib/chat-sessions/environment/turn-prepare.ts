import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ExecutionWorkspaceContext } from './workspace-context.ts';

export interface TurnPrepareContext {
  chatId: string;
  subChatId: string;
  /** False if a schedule, a notice or another task wrote the message. */
  hasUserInput: boolean;
  parts: readonly UserMessagePart[];
  workspace: ExecutionWorkspaceContext | undefined;
  signal: AbortSignal;
}

/** Runs before a message goes to the agent, and may add a reminder to it. If it throws, the turn fails. */
export type TurnPrepareHook = (context: TurnPrepareContext) => Promise<{ reminderText?: string }>;
