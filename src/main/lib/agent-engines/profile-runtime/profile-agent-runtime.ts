import type { HookCallback, HookCallbackMatcher } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { isRecord } from '#shared/json.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type {
  ProfileAgentExtension,
  ProfileTurnContext,
  ReferenceMention,
  ResolvedReference,
} from './agent-extension.ts';

export const MAX_REFERENCE_BYTES = 32 * 1024;
const MAX_TURN_REFERENCE_BYTES = 96 * 1024;
const REFERENCE_TRUNCATION = '\n[The rest of this reference was left out.]';
const HOST_TOOL_CALL_ID_ARGUMENT = '__hostToolCallId';

export interface TurnFacts {
  chatId: string;
  subChatId: string;
  streamId: string;
  userMessageId: string;
  abortSignal: AbortSignal;
  executionEnv: string;
}

interface BoundTurn {
  hostTurnId: string;
  context: ProfileTurnContext;
  signal: AbortSignal;
  scopes: Map<string, unknown>;
  /** The execution environment that the turn's hooks were built for. */
  readyEnv?: string;
  referenceBytes: number;
}

interface Deps {
  executionEnv: (subChatId: string) => string | undefined;
  warn: (message: string, details: Record<string, unknown>) => void;
}

/** Binds a profile's agent extensions to turns. An extension never fails a turn, and never serves a stale one. */
export class ProfileAgentRuntime {
  readonly #deps: Deps;
  readonly #extensions: ProfileAgentExtension[] = [];
  readonly #referenceExtensions = new Map<string, ProfileAgentExtension>();
  readonly #turns = new Map<string, BoundTurn>();

  constructor(declared: readonly ProfileAgentExtension[], deps: Deps) {
    this.#deps = deps;
    for (const extension of declared) this.#add(extension);
  }

  get contributesAdditionalDirectories(): boolean {
    return this.#extensions.some((extension) => 'readAdditionalDirectories' in extension);
  }

  /** Binds the turn in place of the conversation's previous one. Returns the function that releases it. */
  prepareTurn({ chatId, subChatId, streamId, userMessageId, abortSignal }: TurnFacts): () => void {
    const context = { chatId, subChatId, sourceTurnId: userMessageId };
    const scopes = new Map<string, unknown>();
    for (const extension of this.#extensions) {
      try {
        scopes.set(extension.id, extension.createScope?.(context));
      } catch {
        this.#deps.warn('Failed to create the scope of a profile extension', {
          extensionId: extension.id,
        });
      }
    }
    const turn = { hostTurnId: streamId, context, signal: abortSignal, scopes, referenceBytes: 0 };
    this.#turns.set(subChatId, turn);
    return () => {
      if (this.#turns.get(subChatId) === turn) this.#turns.delete(subChatId);
    };
  }

  /** Confirms the turn's execution environment, and returns its hooks for tool calls and compactions. */
  compactHook(facts: TurnFacts): NonNullable<QueryOptions['hooks']> {
    if (this.#extensions.length === 0) return {};
    const turn = this.#findTurn(facts);
    const isConfirmed =
      !facts.abortSignal.aborted && this.#deps.executionEnv(facts.subChatId) === facts.executionEnv;
    if (turn && isConfirmed) turn.readyEnv = facts.executionEnv;
    const remind: HookCallback = async () => {
      const additionalContext = await this.#buildReminder(facts);
      if (!additionalContext) return { continue: true };
      return { hookSpecificOutput: { hookEventName: 'SessionStart', additionalContext } };
    };
    return {
      PreToolUse: this.toolUseHooks(facts, true),
      SessionStart: [{ matcher: 'compact', hooks: [remind] }],
    };
  }

  toolUseHooks({ chatId, subChatId }: TurnFacts, rewritesInput: boolean): HookCallbackMatcher[] {
    const guard: HookCallback = async (input, toolUseId, { signal }) => {
      const { hook_event_name: hookEventName, tool_name: name, tool_input: toolInput } = input;
      const extension = this.#extensions.find(({ toolNames = [] }) =>
        toolNames.some((own) => builtinToolPrefix + own === name),
      );
      if (hookEventName !== 'PreToolUse' || !extension) return { continue: true };
      const binding = await this.activeBinding(extension, chatId, subChatId);
      const id = toolUseId ?? input.tool_use_id;
      if (!binding || !id || signal.aborted || !isRecord(toolInput)) {
        return {
          decision: 'block',
          reason: 'Profile tool context is unavailable or no longer current.',
        };
      }
      if (!rewritesInput) return { continue: true };
      const updatedInput = { ...toolInput, [HOST_TOOL_CALL_ID_ARGUMENT]: id };
      return { hookSpecificOutput: { hookEventName, updatedInput } };
    };
    return [{ matcher: `${builtinToolPrefix}.*`, hooks: [guard] }];
  }

  async activeBinding(
    extension: ProfileAgentExtension,
    chatId: string,
    subChatId: string,
    requiresReadyEnv = true,
  ): Promise<{ context: ProfileTurnContext; scope: unknown } | undefined> {
    const turn = this.#turns.get(subChatId);
    if (turn?.context.chatId !== chatId || !turn.scopes.has(extension.id)) return undefined;
    const holds = (): boolean =>
      this.#isCurrent(turn) &&
      (!requiresReadyEnv ||
        (!!turn.readyEnv && turn.readyEnv === this.#deps.executionEnv(subChatId)));
    const isActive = holds() && (await isScopeActive(extension, turn).catch(() => false));
    return isActive && holds()
      ? { context: turn.context, scope: turn.scopes.get(extension.id) }
      : undefined;
  }

  /** Returns a mention's content, cut to what is left of the turn's budget, or null if there is none. */
  async resolveReference(
    chatId: string,
    subChatId: string,
    mention: ReferenceMention,
  ): Promise<ResolvedReference | null> {
    const extension = this.#referenceExtensions.get(mention.kind);
    const turn = this.#turns.get(subChatId);
    if (!extension?.resolveReference || !turn) return null;
    const bind = () => this.activeBinding(extension, chatId, subChatId, false);
    try {
      const binding = await bind();
      if (!binding) return null;
      const found = await extension.resolveReference(mention, binding.context, binding.scope);
      if ((await bind())?.context !== turn.context || !found?.content.trim()) return null;
      const allowance = Math.min(
        MAX_REFERENCE_BYTES,
        MAX_TURN_REFERENCE_BYTES - turn.referenceBytes,
      );
      if (allowance <= Buffer.byteLength(REFERENCE_TRUNCATION)) return null;
      const content = truncate(found.content, allowance);
      turn.referenceBytes += Buffer.byteLength(content);
      return { label: found.label, content };
    } catch {
      this.#deps.warn('Profile reference resolution failed', {
        extensionId: extension.id,
        kind: mention.kind,
      });
      return null;
    }
  }

  async resolveAdditionalDirectories(facts: TurnFacts): Promise<string[]> {
    const turn = this.#findTurn(facts);
    if (!turn) return [];
    const directories: string[] = [];
    for (const extension of this.#extensions) {
      if (!extension.readAdditionalDirectories || !turn.scopes.has(extension.id)) continue;
      try {
        if (!(await isScopeActive(extension, turn)) || !this.#isCurrent(turn)) continue;
        const read = await extension.readAdditionalDirectories(
          turn.context,
          turn.scopes.get(extension.id),
        );
        if (!this.#isCurrent(turn)) return [];
        if (!(await isScopeActive(extension, turn))) continue;
        // Permission rules would take these characters for wildcards.
        directories.push(
          ...read.filter((directory) => directory.trim() && !/[?*]/.test(directory)),
        );
      } catch {
        this.#deps.warn('Profile additional directories read failed', {
          extensionId: extension.id,
        });
      }
    }
    return this.#isCurrent(turn) ? [...new Set(directories)] : [];
  }

  #add(extension: ProfileAgentExtension): void {
    const { id: extensionId, referenceMentionKinds = [] } = extension;
    const { warn } = this.#deps;
    if (
      !/^[a-z0-9][a-z0-9._-]{0,63}$/.test(extensionId) ||
      this.#extensions.some(({ id }) => id === extensionId)
    ) {
      return warn('Invalid or duplicate Profile agent extension', { extensionId });
    }
    this.#extensions.push(extension);
    for (const kind of referenceMentionKinds) {
      if (!this.#referenceExtensions.has(kind)) this.#referenceExtensions.set(kind, extension);
      else warn('Duplicate Profile reference mention kind ignored', { kind, extensionId });
    }
  }

  async #buildReminder({ chatId, subChatId }: TurnFacts): Promise<string> {
    const reminders = await Promise.all(
      this.#extensions.map(async (extension) => {
        const binding = await this.activeBinding(extension, chatId, subChatId);
        try {
          return binding && (await extension.buildReminder?.(binding.context, binding.scope));
        } catch {
          this.#deps.warn('Failed to build the reminder of a profile extension', {
            extensionId: extension.id,
          });
          return undefined;
        }
      }),
    );
    return reminders.filter(Boolean).join('\n\n');
  }

  #findTurn({ chatId, subChatId, streamId, userMessageId }: TurnFacts): BoundTurn | undefined {
    const turn = this.#turns.get(subChatId);
    if (turn?.hostTurnId !== streamId || !this.#isCurrent(turn)) return undefined;
    return turn.context.sourceTurnId === userMessageId && turn.context.chatId === chatId
      ? turn
      : undefined;
  }

  #isCurrent(turn: BoundTurn): boolean {
    return this.#turns.get(turn.context.subChatId) === turn && !turn.signal.aborted;
  }
}

async function isScopeActive(
  extension: ProfileAgentExtension,
  { scopes, context }: BoundTurn,
): Promise<boolean> {
  return (await extension.isScopeActive?.(scopes.get(extension.id), context)) ?? true;
}

function truncate(content: string, allowance: number): string {
  const bytes = Buffer.from(content);
  if (bytes.length <= allowance) return content;
  let end = allowance - Buffer.byteLength(REFERENCE_TRUNCATION);
  // A continuation byte would split a character.
  while ((bytes[end]! & 0xc0) === 0x80) end--;
  return bytes.toString('utf8', 0, end) + REFERENCE_TRUNCATION;
}
