import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type {
  PluginRuntime,
  PreparedPlugins,
} from '#main/lib/extensions/plugin-runtime/plugin-runtime.ts';
import type { PluginSet } from '#platform/agent-sdk/options.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { MentionHook } from '../environment/turn-prepare.ts';
import type { PluginContributor, TurnScope } from '../turns/turn-extensions.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { buildSafeHarnessPluginRuntimeLogContext } from './safe-log-contexts.ts';

interface Deps {
  runtime: Pick<PluginRuntime, 'prepare'>;
  log: CategoryLogger;
}

/** Gives each turn the skills and plugins as they are on disk when it starts, and keeps them until it ends. */
export class TurnPlugins {
  readonly #deps: Deps;
  readonly #prepared = new WeakMap<RunningTurn, PreparedPlugins>();
  readonly #failed = new WeakSet<RunningTurn>();
  /** The turns that are running, by conversation. */
  readonly #turns = new Map<string, RunningTurn>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined if they cannot be prepared. The turn then runs without them. */
  async prepare(
    turn: RunningTurn,
    harness: ModelExecutionHarness,
  ): Promise<PreparedPlugins | undefined> {
    const log = conversationLogger(this.#deps.log, turn.subChatId, turn.hostTurnId);
    const startedAt = Date.now();
    try {
      const prepared = await this.#deps.runtime.prepare(harness);
      if (turn.signal.aborted) await prepared.preparation.snapshotLease.release();
      turn.signal.throwIfAborted();
      // There is an earlier one if the engine has to be opened again.
      await this.#prepared.get(turn)?.preparation.snapshotLease.release();
      this.#prepared.set(turn, prepared);
      this.#failed.delete(turn);
      log.info(
        'Skills and plugins prepared',
        buildSafeHarnessPluginRuntimeLogContext({
          turnId: turn.hostTurnId,
          preparation: prepared.preparation,
          pluginCount: prepared.contributions.plugins.length,
          turnStartedAt: turn.startedAt.getTime(),
          startedAt,
          endedAt: Date.now(),
        }),
      );
      return prepared;
    } catch (error) {
      turn.signal.throwIfAborted();
      if (error instanceof LocalIdentityError) throw error;
      log.warn('Failed to prepare skills and plugins', { error: errorMessage(error) });
      this.#failed.add(turn);
      return undefined;
    }
  }

  /** Releases what was prepared for the turn when the turn ends. */
  readonly scope: TurnScope = (turn) => {
    this.#turns.set(turn.subChatId, turn);
    return async () => {
      if (this.#turns.get(turn.subChatId) === turn) this.#turns.delete(turn.subChatId);
      await this.#prepared.get(turn)?.preparation.snapshotLease.release();
    };
  };

  /** Tells the agent under which names it has the skills of plugins that the message mentions. */
  readonly describeMentionedSkills: MentionHook = async ({ subChatId, parts }) => {
    const texts = parts.map((part) => (part.type === 'text' && !part.literal ? part.text : ''));
    const skillIds = findMentionTokens(texts.join('\n'))
      .filter(({ kind }) => kind === 'skill')
      .flatMap(({ body }) => parseSkillMentionReference(body).pluginSkillId ?? []);
    const turn = this.#turns.get(subChatId);
    const reminderText = turn && this.#prepared.get(turn)?.describeSkills([...new Set(skillIds)]);
    return reminderText ? { reminderText } : {};
  };

  /** Between turns, a session keeps what its last turn had. */
  readonly contribute: PluginContributor = ({ getRunningTurn }) => {
    let latest: PluginSet = { plugins: [], errorCount: 0 };
    return async () => {
      const turn = getRunningTurn();
      if (turn && this.#failed.has(turn)) return { plugins: [], errorCount: 1 };
      latest = (turn && this.#prepared.get(turn)?.contributions) ?? latest;
      return latest;
    };
  };
}
