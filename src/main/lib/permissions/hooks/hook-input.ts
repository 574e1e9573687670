interface ToolCallFacts {
  toolName: string;
  toolUseId: string;
  input: unknown;
}

/** A point of a turn at which code beside the agent may look on or step in. */
export type HookInvocation = { sessionId: string; cwd: string } & (
  | { event: 'session.started'; source: string }
  | { event: 'turn.preparing'; userMessage: string }
  | ({ event: 'tool.before' } & ToolCallFacts)
  | ({ event: 'tool.after'; output: unknown } & ToolCallFacts)
  | ({ event: 'tool.failed'; error: string; isInterrupt: boolean } & ToolCallFacts)
  | { event: 'turn.stopping'; stopHookActive: boolean; lastAssistantMessage?: string }
  | { event: 'notification'; notificationType: string; message: string }
  | { event: 'session.ended'; reason: string }
);

/** The record that programs and addresses outside get. */
export function projectInput(
  externalEventName: string,
  invocation: HookInvocation,
  model?: string,
): Record<string, unknown> {
  return {
    event: externalEventName,
    hook_event_name: externalEventName,
    session_id: invocation.sessionId,
    cwd: invocation.cwd,
    ...(model === undefined ? {} : { model }),
    ...projectFacts(invocation),
  };
}

function projectFacts(invocation: HookInvocation): Record<string, unknown> {
  switch (invocation.event) {
    case 'session.started':
      return { source: invocation.source };
    case 'turn.preparing':
      return { prompt: invocation.userMessage };
    case 'tool.before':
      return projectCall(invocation);
    case 'tool.after':
      return { ...projectCall(invocation), tool_response: invocation.output };
    case 'turn.stopping': {
      const { stopHookActive, lastAssistantMessage } = invocation;
      return { stop_hook_active: stopHookActive, last_assistant_message: lastAssistantMessage };
    }
    case 'notification':
      return { notification_type: invocation.notificationType, message: invocation.message };
    case 'tool.failed':
    case 'session.ended':
      return {};
  }
}

function projectCall({ toolName, toolUseId, input }: ToolCallFacts): Record<string, unknown> {
  return { tool_name: toolName, tool_input: input, tool_use_id: toolUseId };
}
