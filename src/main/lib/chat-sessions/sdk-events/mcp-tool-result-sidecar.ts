import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { canonicalJson, isRecord } from '#shared/json.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { isContentList } from './engine-events/mcp-results.ts';

/** A call may wait for the user's approval for a long time. */
const retentionMs = 24 * 60 * 60_000;

export interface TurnKey {
  sourceChatId: string;
  subChatId: string;
  turnGeneration: number;
}

interface ToolUseIds {
  originalToolUseId: string;
  compositeToolCallId: string;
}

type ToolUse = TurnKey & ToolUseIds & { sdkToolName: string; input: unknown };

interface ToolCall {
  toolCallId?: string;
  adaptorToolName: string;
  arguments?: unknown;
}

interface Entry {
  ids: string[];
  signature: string;
  createdAt: number;
  /** True once the tool side has taken this call for itself. */
  isClaimed?: boolean;
  stored?: { result: unknown };
  completeStructuredContent?: unknown;
  recoveredInput?: unknown;
}

interface Turn extends TurnKey {
  entries: Entry[];
  /** Results that arrived before their tool use was registered. */
  pending: Entry[];
}

/** Returns true for a result that has more to show than its text. */
export function shouldPreserveCompleteResult(result: unknown): boolean {
  if (!isRecord(result)) return false;
  const { structuredContent, _meta: meta, content } = result;
  return structuredContent !== undefined || meta !== undefined || isContentList(content);
}

/** Joins complete tool results to the calls that an engine reports, whichever of the two arrives first. */
export class McpToolResultSidecar {
  readonly #turns = new Map<string, Turn>();
  readonly #registered = new Emitter<void>();
  readonly onToolUseRegistered = this.#registered.on;

  activateTurnGeneration(key: TurnKey): { turnGeneration: number; release: Dispose } {
    const turn = this.#find(key) ?? { ...key, entries: [], pending: [] };
    this.#turns.set(key.subChatId, turn);
    const release = (): void => {
      if (this.#turns.get(key.subChatId) === turn) this.#turns.delete(key.subChatId);
    };
    return { turnGeneration: key.turnGeneration, release };
  }

  registerPendingToolUse(use: ToolUse): void {
    const turn = this.#find(use);
    if (!turn) return;
    const pending = this.findPendingResultForToolUse(use);
    turn.pending = turn.pending.filter((other) => other !== pending);
    turn.entries.push({
      ...pending,
      ids: [use.originalToolUseId, use.compositeToolCallId],
      signature: signatureOf(use.sdkToolName, use.input),
      createdAt: Date.now(),
    });
    this.#registered.emit();
  }

  /** Returns the engine's id of a call that the tool side has received. Each id is returned once. */
  claimToolUse(call: TurnKey & ToolCall): string | undefined {
    const signature = signatureOf(call.adaptorToolName, call.arguments);
    const entry = this.#find(call)?.entries.find(
      (other) => other.signature === signature && !other.isClaimed && !other.stored,
    );
    if (entry) entry.isClaimed = true;
    return entry?.ids[0];
  }

  /** Stores a result for the conversation's active turn. In the mode "preview", its structured content is cut. */
  storeToolResultForCall(
    call: Omit<TurnKey, 'turnGeneration'> & ToolCall & { result: unknown },
    mode: 'complete' | 'preview' = 'complete',
  ): void {
    const turn = this.#turns.get(call.subChatId);
    if (turn?.sourceChatId !== call.sourceChatId) return;
    const known = this.findEntryForCall({ ...call, turnGeneration: turn.turnGeneration })?.entry;
    const entry = known ?? {
      ids: call.toolCallId ? [call.toolCallId] : [],
      signature: signatureOf(call.adaptorToolName, call.arguments),
      createdAt: Date.now(),
    };
    if (!known) turn.pending.push(entry);
    entry.recoveredInput ??= call.arguments;
    storeResult(entry, call.result, mode);
  }

  findEntryForCall(
    call: TurnKey & ToolCall,
  ): { entry: Entry; matchedBy: 'toolCallId' | 'signature' } | undefined {
    const entries = this.#find(call)?.entries ?? [];
    const byId = entries.find(({ ids }) => ids.some((id) => id === call.toolCallId));
    if (byId) return { entry: byId, matchedBy: 'toolCallId' };
    const signature = signatureOf(call.adaptorToolName, call.arguments);
    const entry = entries.find((other) => !other.stored && other.signature === signature);
    return entry && { entry, matchedBy: 'signature' };
  }

  findPendingResultForToolUse(use: ToolUse): Entry | undefined {
    const pending = this.#find(use)?.pending ?? [];
    const signature = signatureOf(use.sdkToolName, use.input);
    return (
      pending.find((entry) => hasId(entry, use)) ??
      pending.find((entry) => entry.ids.length === 0 && entry.signature === signature)
    );
  }

  /** Returns the call's complete result, if there is one, and forgets the call. */
  takeToolResultRecovery(
    use: TurnKey & ToolUseIds,
  ): { result: unknown; recoveredInput?: unknown } | undefined {
    const turn = this.#find(use);
    if (!turn) return undefined;
    const recent = turn.entries.filter(({ createdAt }) => Date.now() - createdAt <= retentionMs);
    const entry = recent.find((other) => hasId(other, use));
    turn.entries = recent.filter((other) => other !== entry);
    return entry?.stored && { ...entry.stored, recoveredInput: entry.recoveredInput };
  }

  clearForSubChats(subChatIds: readonly string[]): void {
    for (const subChatId of subChatIds) this.#turns.delete(subChatId);
  }

  #find({ sourceChatId, subChatId, turnGeneration }: TurnKey): Turn | undefined {
    const turn = this.#turns.get(subChatId);
    const isSame = turn?.sourceChatId === sourceChatId && turn.turnGeneration === turnGeneration;
    return isSame ? turn : undefined;
  }
}

function storeResult(entry: Entry, result: unknown, mode: 'complete' | 'preview'): void {
  const success = isRecord(result) && result.isError !== true ? result : undefined;
  const structuredContent = entry.completeStructuredContent;
  if (mode === 'preview' && success?.structuredContent && structuredContent) {
    entry.stored = { result: { ...success, structuredContent } };
    return;
  }
  entry.stored = { result };
  entry.completeStructuredContent = mode === 'preview' ? undefined : success?.structuredContent;
}

function hasId({ ids }: Entry, use: ToolUseIds): boolean {
  return ids.includes(use.originalToolUseId) || ids.includes(use.compositeToolCallId);
}

function signatureOf(toolName: string, input: unknown): string {
  return canonicalJson([toolName.replace(builtinToolPrefix, ''), input ?? {}]);
}
