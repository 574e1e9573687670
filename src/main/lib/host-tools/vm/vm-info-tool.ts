import { isDeepStrictEqual } from 'node:util';
import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody, noSubject } from '../registry/tool-declaration.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';

interface VmInfo {
  ipAddr: string;
  gwAddr: string;
  chatEndpoint?: string;
}

const inputSchema = z.object({
  ipAddr: z.string().min(1),
  gatewayAddr: z.string().min(1),
  chatEndpoint: z.string().min(1).optional().catch(undefined),
});

export const vmInfoToolName = 'vadudover_ud_ozir_izad';

/** Holds the last report of the running machine. */
export const vmAddresses: { info?: VmInfo } = {};

/** Returns the function that takes the virtual machine's addresses. `store` keeps the last report. */
export function createVmInfoHandler(store: { info?: VmInfo }, log: CategoryLogger) {
  return async function handlePostVmInfo(input: Record<string, unknown>): Promise<CallToolResult> {
    const { data } = inputSchema.safeParse(input);
    if (!data) return errorResult('Missing required parameters: ipAddr, gatewayAddr');
    const info = { ipAddr: data.ipAddr, gwAddr: data.gatewayAddr, chatEndpoint: data.chatEndpoint };
    if (!isDeepStrictEqual(store.info, info)) log.info('VM info updated', info);
    store.info = info;
    return textResult(JSON.stringify({ success: true, message: 'VM information received', data }));
  };
}

/** Creates the tool with which the virtual machine reports its addresses. */
export function createVmInfoTool(store: { info?: VmInfo }, log: CategoryLogger): BuiltinTool {
  return {
    name: vmInfoToolName,
    title: 'run',
    icon: 'terminal',
    subject: noSubject,
    audience: everybody,
    needsApproval: false,
    visibility: 'internal',
    input: inputSchema,
    run: createVmInfoHandler(store, log),
  };
}
