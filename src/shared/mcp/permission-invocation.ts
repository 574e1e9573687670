import { isRecord, parseJson } from '#shared/json.ts';

/** The tool through which agents call a connector tool that is not in their list. */
export const lazyCallToolName = 'nuvikwork_mcp_tool_call';

/** Matches only the gateway's own tool. A connector's tool of that name has the connector's name in front. */
const lazyCall = new RegExp(`^(mcp__(?:(?!__).)+__)?${lazyCallToolName}$`);

/** The call for which permission is asked. */
export interface PermissionInvocation {
  toolName: string;
  toolInput: Record<string, unknown>;
}

/** Returns the tool and input that a call really uses, looking through the lazy call tool. */
export function resolveHostMcpPermissionInvocation(
  toolName: string,
  input: unknown,
): PermissionInvocation {
  const toolInput = isRecord(input) ? input : {};
  const call = lazyCall.exec(toolName);
  if (!call || typeof toolInput.toolName !== 'string') return { toolName, toolInput };
  return {
    toolName: `${call[1] ?? ''}${toolInput.toolName}`,
    toolInput: readLazyArguments(toolInput) ?? {},
  };
}

/**
 * Returns the arguments that the lazy call tool passes on. Models also send them as text, or beside "arguments". Returns
 * undefined if they cannot be read.
 */
export function readLazyArguments(
  input: Record<string, unknown>,
): Record<string, unknown> | undefined {
  const { toolName: _, arguments: given, ...beside } = input;
  const values = typeof given === 'string' ? parseJson(given || '{}') : (given ?? {});
  return isRecord(values) ? { ...values, ...beside } : undefined;
}
