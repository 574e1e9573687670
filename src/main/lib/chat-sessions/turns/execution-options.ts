/** Ties a turn to something that its submitter holds, such as an application run. */
export interface ExecutionLease {
  /** Stops the turn when it aborts. */
  signal: AbortSignal;
  /** Throws if the lease has ended. */
  assertActive(): void;
  release(): void | Promise<void>;
}

/** Returns extra context for the agent, if any. If it throws, the turn continues without it. */
export type UserPromptSubmitHook = (input: {
  hookEventName: 'UserPromptSubmit';
  chatId: string;
  subChatId: string;
  prompt: string;
}) => Promise<string | undefined>;

/** The callbacks of one turn. They cannot be stored, so inputs from the durable queue have none. */
export interface TurnExecutionOptions {
  createExecutionLease?: () => ExecutionLease;
  userPromptSubmitHooks?: readonly UserPromptSubmitHook[];
  onStartFailed?: (error: unknown) => void;
}
