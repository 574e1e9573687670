interface ToolCallFields {
  toolName: string;
  toolUseId: string;
  input: unknown;
}

/** An event in a turn that hooks may observe or steer. */
export type HookInvocation = { sessionId: string; cwd: string } & (
  | { event: 'session.started'; source: string }
  | { event: 'turn.preparing'; userMessage: string }
  | ({ event: 'tool.before' } & ToolCallFields)
  | ({ event: 'tool.after'; output: unknown } & ToolCallFields)
  | ({ event: 'tool.failed'; error: string; isInterrupt: boolean } & ToolCallFields)
  | { event: 'turn.stopping'; stopHookActive: boolean; lastAssistantMessage?: string }
  | { event: 'notification'; notificationType: string; message: string }
  | { event: 'history.compacting' | 'history.compacted' }
  | { event: 'session.ended'; reason: string }
);

/** Builds the JSON record that command and HTTP hooks receive. */
export function projectInput(
  externalEventName: string,
  invocation: HookInvocation,
  model?: string,
): Record<string, unknown> & { hook_event_name: string } {
  return {
    event: externalEventName,
    hook_event_name: externalEventName,
    session_id: invocation.sessionId,
    cwd: invocation.cwd,
    ...(model === undefined ? {} : { model }),
    ...projectEventFields(invocation),
  };
}

function projectEventFields(invocation: HookInvocation): Record<string, unknown> {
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
    case 'history.compacting':
    case 'history.compacted':
    case 'tool.failed':
    case 'session.ended':
      return {};
  }
}

function projectCall({ toolName, toolUseId, input }: ToolCallFields): Record<string, unknown> {
  return { tool_name: toolName, tool_input: input, tool_use_id: toolUseId };
}
