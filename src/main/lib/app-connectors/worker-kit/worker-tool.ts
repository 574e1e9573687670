import { McpServer } from '@modelcontextprotocol/server';
import type * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { type ConnectorTool, needsConfirmation } from '#shared/app-connectors/connector-tools.ts';

export interface WorkerToolCall {
  signal: AbortSignal;
  /** Tells the host that a long transfer goes on. A silent call counts as hanging after some time. */
  reportProgress: (bytes: number) => void;
}

/** A tool whose `run` returns the text of the result. What it throws becomes an error result. */
export interface WorkerTool<Input = unknown> {
  name: string;
  description: string;
  input: z.ZodType<Input>;
  /** Undefined for the tools that only the host calls. */
  info?: ConnectorTool;
  run: (input: Input, call: WorkerToolCall) => Promise<string>;
}

/** Creates an MCP server with the tools. The worker survives whatever a tool throws. */
export function createWorkerServer(name: string, tools: readonly WorkerTool[]): McpServer {
  const server = new McpServer({ name, version: '1.0.0' });
  for (const { name: toolName, description, input, info, run } of tools) {
    const annotations = info && {
      readOnlyHint: info.effect === 'read',
      destructiveHint: needsConfirmation(info),
    };
    const config = { description, inputSchema: input, annotations };
    server.registerTool(toolName, config, async (value, { mcpReq }) => {
      const progressToken = mcpReq._meta?.progressToken;
      let progress = 0;
      const reportProgress = (bytes: number): void => {
        if (progressToken === undefined) return;
        // The protocol wants each number to be higher than the last.
        progress = Math.max(bytes, progress + 1);
        const params = { progressToken, progress };
        mcpReq.notify({ method: 'notifications/progress', params }).catch(() => {});
      };
      try {
        const text = await run(value, { signal: mcpReq.signal, reportProgress });
        return { content: [{ type: 'text', text }] };
      } catch (error) {
        return { isError: true, content: [{ type: 'text', text: errorMessage(error) }] };
      }
    });
  }
  return server;
}
