import { createCategoryLogger } from '#main/lib/logging/logger.ts';

export interface InProcessTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  handler(args: Record<string, unknown>, callId: string): Promise<object>;
}

interface McpRequest {
  id?: string | number;
  method: string;
  params?: { name?: string; arguments?: Record<string, unknown> };
}

const protocolVersion = '2025-06-18';
const log = createCategoryLogger('HiddenTurn');

/** Answers an MCP request of a hidden turn from tools that run in this process. Throws for an unknown tool. */
export async function dispatch(
  { id = '', method, params = {} }: McpRequest,
  tools: ReadonlyMap<string, InProcessTool>,
  serverName: string,
  onToolCall: () => void,
): Promise<object> {
  switch (method) {
    case 'initialize': {
      const serverInfo = { name: serverName, version: '1.0.0' };
      return { protocolVersion, capabilities: { tools: {} }, serverInfo };
    }
    case 'tools/list':
      return {
        tools: Array.from(tools.values(), ({ name, description, inputSchema }) => ({
          name,
          description,
          inputSchema,
        })),
      };
    case 'tools/call': {
      const { name = '', arguments: args = {} } = params;
      const tool = tools.get(name);
      if (!tool) throw new Error(`unknown tool: ${name}`);
      onToolCall();
      log.info('tool call', { serverName, toolRegistered: true });
      return tool.handler(args, String(id));
    }
    default:
      return {};
  }
}
