import type { CallToolResult } from '@modelcontextprotocol/server';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import { formatToolDenial } from '#main/lib/permissions/interactions/tool-denial.ts';
import { createToolDenial, type ToolDenial } from '#shared/chat-session/tool-denial.ts';
import type { ToolRoute } from './tool-registry.ts';
import type { DisabledTools } from './tool-visibility.ts';

interface ConfirmationRegistry {
  /** Returns null for a tool that is not confirmation-gated. */
  resolveWithKey: (toolName: string) => { key: string; allowsParallelCalls?: boolean } | null;
}

interface GatedCall {
  toolName: string;
  sourceChatId: string;
  subChatId: string;
}

type ConfirmationLease = { release: () => void } | { denial: ToolDenial };

/** Allows one call of a confirmation-gated tool at a time in each conversation. */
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
    if (!tool || tool.allowsParallelCalls) return { release() {} };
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
        // After `clear()`, the key may belong to a newer call.
        if (this.#activeLeases.get(leaseKey) === token) this.#activeLeases.delete(leaseKey);
      },
    };
  }

  clear(): void {
    this.#activeLeases.clear();
  }
}

/** Returns the denial for a tool that the user has switched off, if they have. */
export function resolveDisabledDirectToolDenial(
  { upstreamName, originalToolName }: ToolRoute,
  disabled: DisabledTools,
): ToolDenial | undefined {
  if (!disabled.get(upstreamName)?.includes(originalToolName)) return undefined;
  const message = `Tool "${originalToolName}" from connector "${upstreamName}" is currently disabled by the user. Please inform the user that they can re-enable it in NuvikWork Settings > Connector tab. Do NOT retry this tool call.`;
  return createToolDenial('policy-blocked', message, { reasonCode: 'connector.tool-disabled' });
}

/** Turns a denial into a tool result. The model can act on that, unlike on a protocol error. */
export function projectHostToolDenialToCallToolResult(denial: ToolDenial): CallToolResult {
  return refuseToolCall(formatToolDenial(denial));
}

/** Stops the turn that made the call if the denial demands it. A later turn of the conversation is not affected. */
export function applyHostMcpToolDenialControl(
  { turn }: { turn: Pick<GuardedTurn, 'stop'> },
  { interrupt }: ToolDenial,
): void {
  if (interrupt) turn.stop({ taskStatus: 'cancelled' });
}

export function refuseToolCall(message: string): CallToolResult {
  return { content: [{ type: 'text', text: message }], isError: true };
}

/** The changes that hooks make to a tool result. */
interface ResultChanges {
  /** Replaces every text item of the result. */
  updatedOutput?: string;
  /** Appended for the model only. */
  additionalContext?: string;
}

export function applyHostMcpHookDecision(
  result: CallToolResult,
  { updatedOutput, additionalContext }: ResultChanges,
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
