import type { CallToolResult, Progress, Tool } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { getHostMcpToolContext } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { BrowserToolProvider } from '../browser-relay/runtime/browser-relay-runtime.ts';
import {
  automationInputSchema,
  type AutomationResult,
  type HarmonyBrowserAutomation,
} from './automation/browser-automation.ts';

const toolName = 'run_automation';

/** Offers the system browser's automation to agents as one tool. */
export function createHarmonyBrowserToolProvider(
  automation: Pick<HarmonyBrowserAutomation, 'runHarmonyBrowserAutomation'>,
): BrowserToolProvider {
  return {
    listTools: (): Tool[] => [
      {
        name: toolName,
        description:
          "Have the user's browser carry out a task on web pages, where the user is signed in. It takes a while and returns a summary.",
        inputSchema: z.toJSONSchema(automationInputSchema) as Tool['inputSchema'],
        annotations: { readOnlyHint: false },
      },
    ],
    async callTool(name, input, signal, reportProgress): Promise<CallToolResult> {
      if (name !== toolName) return createError(`Unknown tool: ${name}`);
      const call = getHostMcpToolContext();
      if (!call?.subChatId) return createError('Browser automation requires a trusted parent turn');
      const { success, data, error } = automationInputSchema.safeParse(input);
      if (!success) return createError(z.prettifyError(error));
      const report = reportProgress ?? ((progress: Progress) => call.reportProgress(progress));
      const result = await automation.runHarmonyBrowserAutomation({
        input: data,
        subChatId: call.subChatId,
        turnId: call.turnId,
        signal: AbortSignal.any([signal, call.signal]),
        reportProgress: report,
      });
      return handleHarmonyBrowserRunAutomation(result);
    },
  };
}

function handleHarmonyBrowserRunAutomation(result: AutomationResult): CallToolResult {
  const text = JSON.stringify(result);
  return { content: [{ type: 'text', text }], ...(!result.ok && { isError: true }) };
}

function createError(text: string): CallToolResult {
  return { isError: true, content: [{ type: 'text', text }] };
}
