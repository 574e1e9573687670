import { randomUUID } from 'node:crypto';
import { Emitter } from '#shared/async/emitter.ts';
import { canonicalJson, isRecord } from '#shared/json.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import type { AutoModeSession, ReviewOutcome } from './auto-mode-session.ts';
import { type ContextEntry, cutMiddle } from './review-context.ts';

export interface ReviewedTurn {
  turnId: string;
  environment: 'local' | 'vm' | 'vzx';
  signal: AbortSignal;
  /** Returns the user's stored messages that a model may read. */
  readUserEntries: () => ContextEntry[];
}

export interface ReviewState {
  turn?: ReviewedTurn;
  /** Entries wait in `entries` until the first review creates the session. */
  session?: AutoModeSession;
  entries: ContextEntry[];
  ids: Set<string>;
  /** Grows with every message of the user. */
  revision: number;
  hasUnreadUserInput: boolean;
  /** Reviews that were started ahead, by the id of their call. */
  candidates: Map<string, { action: string; outcome: Promise<ReviewOutcome> }>;
  /** The calls that have reached the reviewer, which need no preparation any more. */
  receipts: Set<string>;
  dispatches: Map<string, { id: string; binding: string }>;
  /** The calls that await their results, and those of them that may change what a later call does. */
  batchTools: Set<string>;
  barriers: Set<string>;
}

export interface ObservedCall {
  subChatId: string;
  id: string;
  toolName: string;
  input: unknown;
}

interface McpToolResult {
  invocation: { subChatId: string; turnId: string | undefined; toolCallId?: string };
  signal: AbortSignal;
  result: unknown;
  toolName: string;
  /** The page that a browser tool has read. */
  browser?: unknown;
}

interface Deps {
  isAutoReviewMode: () => boolean;
  redact: (text: string) => string;
}

export const historyVersion = '1';
export const reviewDispatchField = '__review_dispatch';
const maxDispatches = 128;
/** Bounds what is kept in memory. The review is shown less of most entries. */
const maxEntryCharacters = 20_000;
const maxOutputCharacters = 4000;
const readingTools = new Set(['Read', 'Glob', 'Grep', 'WebFetch']);

/** Keeps each conversation's review context, and binds reviews to the context that they were made in. */
export class AutoReviewRegistry {
  readonly #deps: Deps;
  readonly #states = new Map<string, ReviewState>();
  readonly #callObserved = new Emitter<ObservedCall>();
  /** Fires for a tool call that no earlier call can affect any more, so that it can be reviewed ahead. */
  readonly onCallObserved = this.#callObserved.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Registers the running turn until the returned function is called. The mode may change while it runs. */
  beginTurn(subChatId: string, turn: ReviewedTurn): () => void {
    const state = this.#states.get(subChatId) ?? createState();
    this.#states.set(subChatId, state);
    state.turn = turn;
    state.hasUnreadUserInput = true;
    return () => {
      if (state.turn !== turn) return;
      state.turn = undefined;
      const { candidates, receipts, dispatches, batchTools, barriers } = state;
      for (const collection of [candidates, receipts, dispatches, batchTools, barriers])
        collection.clear();
      state.session?.discardPreparedReviews();
      if (!this.#deps.isAutoReviewMode()) this.closeAutoReviewSession(subChatId);
    };
  }

  /** Notes that the user has sent a message. It is read later, once it has passed the organisation's checks. */
  noteUserInput(subChatId: string): void {
    const state = this.#states.get(subChatId);
    if (state) state.hasUnreadUserInput = true;
  }

  /** Returns the conversation's state with the user's latest messages. */
  read(subChatId: string): ReviewState | undefined {
    const state = this.#states.get(subChatId);
    if (state?.turn && state.hasUnreadUserInput) {
      state.hasUnreadUserInput = false;
      for (const entry of state.turn.readUserEntries())
        this.appendAutoReviewContext(subChatId, entry);
    }
    return state;
  }

  isAutoReviewActive(subChatId: string): boolean {
    return this.#states.get(subChatId)?.turn !== undefined && this.#deps.isAutoReviewMode();
  }

  appendAutoReviewContext(subChatId: string, given: ContextEntry): void {
    const state = this.#states.get(subChatId);
    if (!state || state.ids.has(given.id)) return;
    const entry = { ...given, text: this.#deps.redact(cutMiddle(given.text, maxEntryCharacters)) };
    if (state.session) state.session.appendContext({ historyVersion, entries: [entry] });
    else state.entries.push(entry);
    state.ids.add(entry.id);
    if (entry.role !== 'user') return;
    state.revision += 1;
    state.receipts.clear();
    state.candidates.clear();
  }

  observeAutoReviewMessage(
    subChatId: string,
    message: { type: 'assistant' | 'user'; uuid?: string; content: ContentBlock[] },
  ): void {
    const state = this.isAutoReviewActive(subChatId) ? this.read(subChatId) : undefined;
    if (!state) return;
    const { type, uuid = randomUUID(), content } = message;
    const append = (role: ContextEntry['role'], blocks: unknown[]): void => {
      if (blocks.length > 0)
        this.appendAutoReviewContext(subChatId, {
          id: `sdk:${uuid}`,
          role,
          text: canonicalJson(blocks),
        });
    };
    if (type === 'user') {
      const results = content.filter((block) => block.type === 'tool_result');
      for (const { tool_use_id: id } of results) {
        state.barriers.delete(id);
        state.batchTools.delete(id);
      }
      return append(
        'tool',
        results.filter(
          (block) => !state.ids.has(mcpResultId(state.turn?.turnId, block.tool_use_id)),
        ),
      );
    }
    append(
      'assistant',
      content.filter((block) => !block.type.endsWith('thinking')),
    );
    for (const { id, name: toolName, input } of content.filter(
      (block) => block.type === 'tool_use',
    )) {
      if (state.barriers.size === 0) this.#callObserved.emit({ subChatId, id, toolName, input });
      state.batchTools.add(id);
      if (!readingTools.has(toolName)) state.barriers.add(id);
    }
  }

  appendAutoReviewMcpToolResult({
    invocation,
    signal,
    result,
    toolName,
    browser,
  }: McpToolResult): void {
    const { subChatId, turnId, toolCallId } = invocation;
    const isCurrent =
      this.isAutoReviewActive(subChatId) && this.read(subChatId)?.turn?.turnId === turnId;
    if (!isCurrent || !toolCallId || signal.aborted || !isRecord(result) || result.isError) return;
    const output = collectTexts(result.content);
    if (output.length === 0) return;
    const text = canonicalJson({ toolCallId, toolName, browser, output });
    this.appendAutoReviewContext(subChatId, {
      id: mcpResultId(turnId, toolCallId),
      role: 'tool',
      untrusted: true,
      text,
    });
  }

  /** Returns the arguments with a single-use token, or undefined if none can be issued. */
  prepareAutoReviewDispatch(subChatId: string, id: string, args: Record<string, unknown>) {
    const state = this.isAutoReviewActive(subChatId) ? this.read(subChatId) : undefined;
    if (!state || reviewDispatchField in args || state.dispatches.size >= maxDispatches)
      return undefined;
    const token = randomUUID();
    state.dispatches.set(token, { id, binding: bindingOf(state, args) });
    return { ...args, [reviewDispatchField]: token };
  }

  /** Uses up a token. It is valid only while the turn, the user's messages and the arguments are unchanged. */
  consumeAutoReviewDispatch(
    subChatId: string,
    args: Record<string, unknown>,
    token?: string,
  ): { valid: boolean; id?: string } {
    if (token === undefined) return { valid: !(reviewDispatchField in args) };
    const state = this.read(subChatId);
    const dispatch = state?.dispatches.get(token);
    state?.dispatches.delete(token);
    const valid =
      state !== undefined &&
      this.isAutoReviewActive(subChatId) &&
      dispatch?.binding === bindingOf(state, args);
    return valid ? { valid, id: dispatch.id } : { valid };
  }

  closeAutoReviewSession(subChatId: string): void {
    this.#states.get(subChatId)?.session?.close();
    this.#states.delete(subChatId);
  }
}

function createState(): ReviewState {
  return {
    entries: [],
    ids: new Set(),
    revision: 0,
    hasUnreadUserInput: false,
    candidates: new Map(),
    receipts: new Set(),
    dispatches: new Map(),
    batchTools: new Set(),
    barriers: new Set(),
  };
}

function bindingOf({ turn, revision }: ReviewState, args: Record<string, unknown>): string {
  return canonicalJson([turn?.turnId, revision, args]);
}

function mcpResultId(turnId: string | undefined, toolCallId: string): string {
  return `mcp-result:${JSON.stringify([turnId, toolCallId])}`;
}

function collectTexts(content: unknown): string[] {
  let room = maxOutputCharacters;
  return (Array.isArray(content) ? content : []).flatMap((block: unknown) => {
    if (!isRecord(block) || block.type !== 'text' || typeof block.text !== 'string') return [];
    const text = block.text.slice(0, room);
    room -= text.length;
    return text || [];
  });
}
