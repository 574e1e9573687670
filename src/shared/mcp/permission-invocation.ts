import { isRecord } from '#shared/json.ts';

/** The tool through which agents call a connector tool that is not in their list. */
export const lazyCallToolName = 'nuvikwork_mcp_tool_call';

/** Matches only the gateway's own tool. A connector's tool of that name has the connector's name in front. */
const lazyCall = new RegExp(`^(mcp__(?:(?!__).)+__)?${lazyCallToolName}$`);

/** The call for which permission is asked. */
export interface PermissionInvocation {
  toolName: string;
  toolInput: Record<string, unknown>;
  /** Converts a changed `toolInput` back into the input of the original call. */
  applyUpdatedInput: (updated: Record<string, unknown>) => Record<string, unknown>;
}

/** Returns the tool and input that a call really uses, looking through the lazy call tool. */
export function resolveHostMcpPermissionInvocation(
  toolName: string,
  input: unknown,
): PermissionInvocation {
  const toolInput = isRecord(input) ? input : {};
  const call = lazyCall.exec(toolName);
  if (!call || typeof toolInput.toolName !== 'string') {
    return { toolName, toolInput, applyUpdatedInput: (updated) => updated };
  }
  const { toolName: target, arguments: values } = toolInput;
  return {
    toolName: `${call[1] ?? ''}${target}`,
    toolInput: isRecord(values) ? values : {},
    applyUpdatedInput: (updated) => ({ ...toolInput, arguments: updated }),
  };
}
