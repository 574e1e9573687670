import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { vmInfoToolName } from '#main/lib/host-tools/vm/vm-info-tool.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorRuntimeService } from './identity-connector-runtime.ts';
import type { McpRuntimeCapabilities } from './runtime-capabilities.ts';
import { readIpcCaller } from './socket-transport.ts';

export type PostVmInfo = (input: Record<string, unknown>) => Promise<CallToolResult>;

interface Deps {
  sessions: Pick<McpRuntimeCapabilities, 'find'>;
  tools: Pick<IdentityConnectorRuntimeService, 'callTool'>;
}

const callSchema = z.object({
  name: z.string(),
  arguments: z.record(z.string(), z.unknown()).default({}),
  _meta: z.looseObject({ sessionId: z.string() }).optional().catch(undefined),
});

/** Returns the handler of the guest's tool calls. The guest may report its addresses and run the workspace CLI. */
export function createIdentityVmToolCall(postInfo: PostVmInfo, { sessions, tools }: Deps) {
  return async (params: unknown, signal: AbortSignal): Promise<CallToolResult> => {
    businessAdmission.assertAvailable();
    signal.throwIfAborted();
    const { data: call } = callSchema.safeParse(params);
    if (call?.name === vmInfoToolName) return postInfo(call.arguments);
    const context = call?.name === 'kpw_bash' && call._meta && sessions.find(call._meta.sessionId);
    if (!context) throw new ConnectorError('MCP_CAPABILITY_DENIED');

    const { agent, kpwVmInvocation: grant } = context;
    const { sourceChatId, subChatId } = readIpcCaller(call._meta);
    if (!grant || sourceChatId !== agent.chatId || subChatId !== agent.subChatId) {
      throw new ConnectorError('MCP_RUNTIME_BINDING_MISMATCH');
    }
    const combined = AbortSignal.any([signal, context.getRevocationSignal()]);
    return context.runWithContext(combined, async () => {
      const isInVm = context.getVisibilityContext().executionEnv === 'vm';
      const isSameTurn = agent.getRunningTurn()?.hostTurnId === grant.hostTurnGeneration;
      if (!isInVm || !isSameTurn) throw new ConnectorError('MCP_CAPABILITY_DENIED');
      return tools.callTool(context, {
        name: call.name,
        input: call.arguments,
        callId: grant.toolCallId,
        invocation: grant.invocation,
        origin: { toolUseId: grant.toolCallId },
        signal: combined,
        headers: new Map(),
        isRelayCall: true,
        reportProgress: () => {},
      });
    });
  };
}
