import type { CallToolResult } from '@modelcontextprotocol/server';
import { createToolDenial, type ToolDenial } from '#shared/chat-session/tool-denial.ts';
import type { ToolRoute } from './tool-registry.ts';
import type { DisabledTools } from './tool-visibility.ts';

interface ConfirmationRegistry {
  /** Null for a tool that asks for no confirmation of its own. */
  resolveWithKey: (toolName: string) => { key: string } | null;
}

interface GatedCall {
  toolName: string;
  sourceChatId: string;
  subChatId: string;
}

type ConfirmationLease = { release: () => void } | { denial: ToolDenial };

/** Keeps an agent from asking for the same confirmation twice at once. */
export class HostMcpConfirmationLeaseRegistry {
  readonly #confirmations: ConfirmationRegistry;
  readonly #activeLeases = new Map<string, symbol>();

  constructor(confirmations: ConfirmationRegistry) {
    this.#confirmations = confirmations;
  }

  get size(): number {
    return this.#activeLeases.size;
  }

  acquire({ toolName, sourceChatId, subChatId }: GatedCall): ConfirmationLease {
    const ids = [sourceChatId.trim(), subChatId.trim()];
    const tool = ids.includes('') ? null : this.#confirmations.resolveWithKey(toolName);
    if (!tool) return { release() {} };
    const leaseKey = JSON.stringify([tool.key, ...ids]);
    if (this.#activeLeases.has(leaseKey)) {
      const message = `A confirmation-gated call to tool "${tool.key}" is already in progress for this task. Do NOT retry this tool call.`;
      const reasonCode = 'host-mcp.confirmation-call-pending';
      return { denial: createToolDenial('policy-blocked', message, { reasonCode }) };
    }
    const token = Symbol(leaseKey);
    this.#activeLeases.set(leaseKey, token);
    return {
      release: () => {
        // After a clear, somebody else may hold it.
        if (this.#activeLeases.get(leaseKey) === token) this.#activeLeases.delete(leaseKey);
      },
    };
  }

  clear(): void {
    this.#activeLeases.clear();
  }
}

/** Undefined when the user has not switched the tool off. */
export function resolveDisabledDirectToolDenial(
  { upstreamName, originalToolName }: ToolRoute,
  disabled: DisabledTools,
): ToolDenial | undefined {
  if (!disabled.get(upstreamName)?.includes(originalToolName)) return undefined;
  const message = `Tool "${originalToolName}" from connector "${upstreamName}" is currently disabled by the user. Please inform the user that they can re-enable it in NuvikWork Settings > Connector tab. Do NOT retry this tool call.`;
  return createToolDenial('policy-blocked', message, { reasonCode: 'connector.tool-disabled' });
}

/** A refusal is an answer that the model can work with, never a failure of the protocol. */
export function projectHostToolDenialToCallToolResult({ message }: ToolDenial): CallToolResult {
  return refuseToolCall(message);
}

export function refuseToolCall(message: string): CallToolResult {
  return { content: [{ type: 'text', text: message }], isError: true };
}

/** What a hook wants to change about a result. */
export interface HookDecision {
  /** In place of all its text. */
  updatedOutput?: string;
  /** For the model only. */
  additionalContext?: string;
}

export function applyHostMcpHookDecision(
  result: CallToolResult,
  { updatedOutput, additionalContext }: HookDecision,
): CallToolResult {
  const { structuredContent, content, ...rest } = result;
  const isReplaced = updatedOutput !== undefined;
  return {
    ...rest,
    ...(!isReplaced && structuredContent !== undefined && { structuredContent }),
    content: [
      ...(isReplaced ? [{ type: 'text' as const, text: updatedOutput }] : []),
      ...content.filter(({ type }) => !isReplaced || type !== 'text'),
      ...(additionalContext === undefined
        ? []
        : [
            {
              type: 'text' as const,
              text: additionalContext,
              annotations: { audience: ['assistant' as const] },
            },
          ]),
    ],
  };
}
