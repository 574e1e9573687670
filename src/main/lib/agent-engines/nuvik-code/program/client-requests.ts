import type { AgentContext } from '@agentclientprotocol/sdk';
import { isRecord } from '#shared/json.ts';
import type {
  EngineInteractionRequest,
  EngineInteractionResponse,
} from '../../events/engine-interaction.ts';
import { fieldsOf, hostMetadataOf, metadataOf, textOf } from '../../events/wire-values.ts';
import { toNativeToolName } from './session-updates.ts';

/** Asks the client to approve a tool call, or to answer the questions that the call puts. */
export async function askClient(
  client: AgentContext,
  sessionId: string,
  request: EngineInteractionRequest,
): Promise<EngineInteractionResponse> {
  // The host's MCP server shows its forms to the user itself.
  if (request.kind !== 'permission') return { action: 'decline' };
  const { toolCallId, toolInput: rawInput, affectedResources: locations, options } = request;
  const toolName = toNativeToolName(request.toolName);
  const response = await client.request<Record<string, unknown>, object>(
    'session/request_permission',
    {
      sessionId,
      toolCall: { toolCallId, title: toolName, rawInput, locations, _meta: { toolName } },
      options: options.map((option) => ({ ...option, kind: option.kind.replace('-', '_') })),
    },
  );
  const chosen = options.find(({ optionId }) => optionId === fieldsOf(response.outcome).optionId);
  if (!chosen) return { action: 'cancel' };
  if (chosen.kind.startsWith('reject')) {
    const message = textOf(response.message) ?? 'The call was not approved.';
    return { action: 'reject', denial: { kind: 'user-rejected', message } };
  }
  const { answers } = response;
  if (isRecord(answers))
    return { action: 'approve', updatedInput: { ...fieldsOf(rawInput), answers } };
  const { updatedInput } = hostMetadataOf(metadataOf(response));
  return { action: 'approve', ...(isRecord(updatedInput) && { updatedInput }) };
}
