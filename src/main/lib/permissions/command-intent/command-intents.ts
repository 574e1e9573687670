import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DefaultRuntimeInteractionCoordinator } from '../interactions/interaction-coordinator.ts';
import type { PendingApprovals } from '../interactions/pending-approvals.ts';
import { isShellTool } from '../policy/shell-verdict.ts';
import { redactKnownTokens } from './command-secrets.ts';
import { buildIntentSystemPrompt, buildPrompt, normalizeCommandIntent } from './intent-prompt.ts';

interface Deps {
  approvals: Pick<PendingApprovals, 'getPendingApprovalForDecision' | 'getPendingApprovalSignal'>;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'attachCommandIntent'>;
  askModel: (request: {
    subChatId: string;
    systemPrompt: string;
    prompt: string;
    signal: AbortSignal;
  }) => Promise<string>;
  language: () => string;
  now: () => number;
  log: CategoryLogger;
}

interface PendingCommandKey {
  toolUseId: string;
  subChatId: string;
}

interface CacheEntry {
  explanation: Promise<string | null>;
  /** Null while the model is still answering. */
  settledAt: number | null;
}

const timeToLiveMs = 10 * 60_000;
const settledEntryLimit = 100;

/** Explains in plain words what a command that waits for approval would do. */
export class CommandIntents {
  readonly #deps: Deps;
  readonly #cache = new Map<string, CacheEntry>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Adds the explanation to the pending interaction and returns it. Returns null if there is none. */
  async explain(key: PendingCommandKey): Promise<string | null> {
    const pending = this.readAuthoritativePendingCommand(key);
    if (!pending) return null;
    const language = this.#deps.language();
    const intent = await this.#request(key.subChatId, language, pending);
    if (intent) this.#deps.interactions.attachCommandIntent(key.toolUseId, intent, { language });
    return intent;
  }

  /** Reads the command from the pending approval, so that a page cannot have a different one explained. */
  readAuthoritativePendingCommand({
    toolUseId,
    subChatId,
  }: PendingCommandKey): { command: string; signal: AbortSignal } | null {
    const { approvals } = this.#deps;
    const interaction = approvals.getPendingApprovalForDecision(toolUseId);
    const signal = approvals.getPendingApprovalSignal(toolUseId);
    if (!interaction || !signal || signal.aborted) return null;
    const {
      kind,
      interactionKey,
      toolName,
      toolInput: { command },
    } = interaction;
    const isMatch =
      kind === 'permission' && interactionKey === toolUseId && interaction.subChatId === subChatId;
    return isMatch && isShellTool(toolName) && typeof command === 'string' && command !== ''
      ? { command, signal }
      : null;
  }

  pruneCommandIntentCache(now: number): void {
    const settled = [...this.#cache].flatMap(([key, { settledAt }]) =>
      settledAt === null ? [] : { key, settledAt },
    );
    const kept = new Set(
      settled.filter(({ settledAt }) => now - settledAt < timeToLiveMs).slice(-settledEntryLimit),
    );
    for (const entry of settled) if (!kept.has(entry)) this.#cache.delete(entry.key);
  }

  #request(
    subChatId: string,
    language: string,
    { command, signal }: { command: string; signal: AbortSignal },
  ): Promise<string | null> {
    const { askModel, now, log } = this.#deps;
    this.pruneCommandIntentCache(now());
    const key = canonicalJsonDigest([subChatId, language, command]);
    const cached = this.#cache.get(key);
    if (cached) return cached.explanation;
    const prompt = buildPrompt(redactKnownTokens(command));
    const explanation = askModel({
      subChatId,
      systemPrompt: buildIntentSystemPrompt(language),
      prompt,
      signal,
    })
      .then((answer) => normalizeCommandIntent(answer) || null)
      .catch((error: unknown) => {
        // An approval that was answered early says nothing about the next one for the same command.
        if (signal.aborted) this.#cache.delete(key);
        else log.warn('Failed to explain a command', { errorName: errorName(error) });
        return null;
      })
      .finally(() => {
        entry.settledAt = now();
      });
    const entry: CacheEntry = { explanation, settledAt: null };
    this.#cache.set(key, entry);
    return explanation;
  }
}
