import { isRecord } from '#shared/json.ts';

/** By which agents call a connector's tool that they have looked up, since it does not stand in their list. */
export const lazyCallToolName = 'nuvikwork_mcp_tool_call';

/** Of our own server: a connector's tool has the name of the connector in between. */
const lazyCall = new RegExp(`^(mcp__(?:(?!__).)+__)?${lazyCallToolName}$`);

/** The call that a tool call is really about. */
export interface PermissionInvocation {
  toolName: string;
  toolInput: Record<string, unknown>;
  /** The input of the call itself, after somebody has changed that of the one that it is about. */
  applyUpdatedInput: (updated: Record<string, unknown>) => Record<string, unknown>;
}

/** Whoever allows, refuses or shows a call has to know what it does. */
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
