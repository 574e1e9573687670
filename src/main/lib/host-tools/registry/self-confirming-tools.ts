import { askOwner } from '#main/lib/permissions/guarded-turn.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { readInteractionDenial } from '#main/lib/permissions/interactions/tool-denial.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { type BuiltinTool, BuiltinToolRegistry } from './builtin-tool-registry.ts';
import type { HostToolCall } from './host-tool-call.ts';

/** Registers a tool that shows its own approval card while it runs, so that the ordinary one is left out. */
export function registerSelfConfirmingTool(tool: BuiltinTool): Dispose {
  const name = builtinToolPrefix + tool.name;
  const unregister = BuiltinToolRegistry.getInstance().registerTool(tool);
  toolConfirmationRegistry.register(name, async () => true);
  return () => {
    unregister();
    toolConfirmationRegistry.unregister(name);
  };
}

export interface CallConfirmation {
  toolName: string;
  input: Record<string, unknown>;
  surfaceDetails: ApprovalDescription;
  /** Set if only this computer's window may answer, because the answer changes what agents may do. */
  isWindowOnly?: boolean;
}

/** Asks the owner about a running call, whatever the permission mode is. Returns a refusal as the agent reads it. */
export async function confirmCall(
  { subChatId, visibility, approvals, signal }: HostToolCall,
  { toolName, input, surfaceDetails, isWindowOnly = false }: CallConfirmation,
): Promise<string | undefined> {
  const resolution = await runtimeInteractionCoordinator.ask(
    {
      kind: 'confirmation',
      subChatId,
      toolName: builtinToolPrefix + toolName,
      toolInput: input,
      surfaceDetails,
      approvals: askOwner({ requester: visibility.requester, approvals }, !isWindowOnly),
      isWindowOnly,
    },
    signal,
  );
  return readInteractionDenial(resolution)?.message;
}
