import { type CallToolResult, McpServer } from '@modelcontextprotocol/server';
import type * as z from 'zod';
import { errorCode, errorMessage } from '#shared/errors.ts';

interface ControlCall {
  signal: AbortSignal;
  /** The run of the control interface that the program is connected to. */
  instance: string;
}

export interface ControlTool<Input = unknown> {
  name: string;
  description: string;
  input: z.ZodType<Input>;
  isReadOnly?: boolean;
  /** Returns a PNG image, or a value that the program gets as JSON. */
  run: (input: Input, call: ControlCall) => unknown;
}

/** Lets the compiler check a tool's `run` against its input. */
export function defineControlTool<Input>(tool: ControlTool<Input>): ControlTool {
  return tool as ControlTool;
}

interface ServerOptions {
  tools: readonly ControlTool[];
  instance: string;
  /** Runs a call for the signed-in user. Throws if there is none. */
  runForUser: (work: () => unknown) => unknown;
}

/** Creates the server for one connected program. A failure is an error result that begins with its code. */
export function createControlServer({ tools, instance, runForUser }: ServerOptions): McpServer {
  const server = new McpServer({ name: 'desktop-control', version: '1.0.0' });
  for (const { name, description, input, isReadOnly = false, run } of tools) {
    const annotations = { readOnlyHint: isReadOnly };
    const config = { description, inputSchema: input, annotations };
    server.registerTool(name, config, async (value, { mcpReq }): Promise<CallToolResult> => {
      try {
        const result = await runForUser(() => run(value, { signal: mcpReq.signal, instance }));
        return { content: [toContent(result)] };
      } catch (error) {
        const text = `${errorCode(error) ?? 'FAILED'}: ${errorMessage(error)}`;
        return { isError: true, content: [{ type: 'text', text }] };
      }
    });
  }
  return server;
}

function toContent(result: unknown): CallToolResult['content'][number] {
  if (!(result instanceof Uint8Array)) {
    return { type: 'text', text: JSON.stringify(result ?? { done: true }) };
  }
  const data = Buffer.from(result).toString('base64');
  return { type: 'image', mimeType: 'image/png', data };
}
