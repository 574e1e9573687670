import { randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { getMessageById, getToolNames } from '#main/lib/data/messages/message-lookups.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { delay } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorName } from '#shared/errors.ts';
import { extractVisibleText } from '#shared/messages/hidden-context.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import { isAwarenessEffectivelyEnabled } from '../awareness-settings.ts';
import type { MemoryModels } from '../background-model.ts';
import { awarenessActivityCommitted, skillSuggested } from '../memory-events.ts';
import { insertNudgeLogs } from '../nudges/nudge-log.ts';
import { type ReviewRequest, reviewMemory } from './memory-review.ts';
import {
  captureAwarenessContextSnapshot,
  captureAwarenessMemorySnapshot,
} from './review-snapshots.ts';
import { getAwarenessSinkConfig } from './sink-config.ts';
import { resolveAwarenessSinkGate } from './sink-gate.ts';
import { reviewSkills } from './skill-review.ts';
import { scoreTurn, type TurnFacts } from './turn-score.ts';

interface Deps {
  models: MemoryModels;
  listSkills: () => Promise<string[]>;
  now?: () => number;
  /** How long a conversation must have rested before it is reviewed. */
  restMs?: number;
}

export interface CompletedTurn {
  chatId: string;
  subChatId: string;
  source: TurnInputSource;
  /** The messages that the turn has answered. */
  inputIds: readonly string[];
  /** The answer's message id. */
  sourceTurnId: string;
}

interface SessionState {
  score: number;
  hasUsedTools: boolean;
  /** The last finished turn. */
  lastTurnId?: string;
  lastSkillReviewAt: number;
  /** The answer up to which the conversation has been searched for what to remember. */
  rememberedUntil?: string;
  abort: AbortController;
}

/** Only these turns show what a person wants. */
const reviewedSources: ReadonlySet<TurnInputSource> = new Set([
  'desktop',
  'im',
  'remote-control',
  'mobile-remote',
]);

/** One review of several turns costs less than one after each. */
const defaultRestMs = 60_000;

const log = createCategoryLogger('AwarenessSink');

/** Follows finished turns and reviews a conversation once enough has happened in it and it rests. */
export class AwarenessSinkCoordinator {
  readonly #deps: Deps;
  readonly #sessions = new Map<string, SessionState>();
  readonly #reviews = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Counts the turn and starts the reviews that are due, in the background. Returns their end. */
  async noteTurnCompleted(turn: CompletedTurn): Promise<void> {
    try {
      const gate = resolveAwarenessSinkGate(reviewedSources.has(turn.source));
      if (!gate.sinkEnabled || !isAwarenessEffectivelyEnabled()) return;
      const { scoring, skillReviewIntervalMs } = getAwarenessSinkConfig();
      const facts = readTurnFacts(turn);
      const session = this.#getSession(turn.subChatId);
      session.score += scoreTurn(facts, scoring);
      session.hasUsedTools ||= facts.toolNames.length > 0;
      session.lastTurnId = turn.sourceTurnId;
      if (session.score < scoring.reviewThreshold) return;
      await delay(this.#deps.restMs ?? defaultRestMs, session.abort.signal).catch(() => {});
      if (session.lastTurnId !== turn.sourceTurnId || session.abort.signal.aborted) return;
      session.score = 0;
      const now = (this.#deps.now ?? Date.now)();
      const isSkillReviewDue =
        gate.skillReviewEnabled &&
        session.hasUsedTools &&
        now - session.lastSkillReviewAt >= skillReviewIntervalMs;
      if (isSkillReviewDue) Object.assign(session, { hasUsedTools: false, lastSkillReviewAt: now });
      await this.#reviews.run('review', async () => {
        if (gate.memoryReviewEnabled) await this.#review('memory', turn, session);
        if (isSkillReviewDue) await this.#review('skill', turn, session);
      });
    } catch (error) {
      log.warn('Failed to review a turn', { errorName: errorName(error) });
    }
  }

  /** Forgets a conversation that is being deleted and ends its review. */
  resetSession(subChatId: string): void {
    this.#sessions.get(subChatId)?.abort.abort();
    this.#sessions.delete(subChatId);
  }

  #getSession(subChatId: string): SessionState {
    const known = this.#sessions.get(subChatId);
    if (known) return known;
    const session = {
      score: 0,
      hasUsedTools: false,
      lastSkillReviewAt: -Infinity,
      abort: new AbortController(),
    };
    this.#sessions.set(subChatId, session);
    return session;
  }

  async #review(
    kind: 'memory' | 'skill',
    { chatId, subChatId, source, inputIds, sourceTurnId }: CompletedTurn,
    session: SessionState,
  ): Promise<void> {
    const { signal } = session.abort;
    if (signal.aborted) return;
    const reviewId = randomUUID();
    const startedAt = performance.now();
    const finish = (type: string, title: string, isError = false): void => {
      const durationMs = Math.round(performance.now() - startedAt);
      const entry = { type, reviewType: kind, title, subChatId, reviewId, durationMs, isError };
      const errorText = isError ? title : null;
      insertNudgeLogs([
        { ...entry, preview: null, awarenessTarget: null, errorMessage: errorText },
      ]);
      awarenessActivityCommitted.emit({ type });
    };
    try {
      const since = kind === 'memory' ? session.rememberedUntil : undefined;
      const context = captureAwarenessContextSnapshot({ subChatId, sourceTurnId, inputIds, since });
      if (!context) return;
      const assertAllowed = (): void => {
        const gate = resolveAwarenessSinkGate(reviewedSources.has(source));
        const isAllowed = kind === 'memory' ? gate.memoryReviewEnabled : gate.skillReviewEnabled;
        if (!isAllowed) throw new CodedError('AWARENESS_DISABLED');
      };
      const request = { reviewId, chatId, subChatId, context, signal, assertAllowed };
      const count = await this.#ask(kind, request);
      // Only the practice model is there.
      if (count === null) return;
      if (kind === 'memory') session.rememberedUntil = sourceTurnId;
      if (count === 0) finish('nothing_to_save', t(`memory.review.${kind}.nothing`));
      else if (kind === 'memory')
        finish('memory_reviewed', t('memory.review.memory.saved', { count }));
      else {
        finish('skill_suggested', t('memory.review.skill.suggested', { count }));
        skillSuggested.emit({ subChatId });
      }
    } catch (error) {
      if (signal.aborted) return;
      log.warn('A review failed', { kind, reviewId, errorName: errorName(error) });
      finish(`${kind}_review_error`, t('memory.review.failed'), true);
    }
  }

  async #ask(
    kind: 'memory' | 'skill',
    request: Omit<ReviewRequest, 'memory'>,
  ): Promise<number | null> {
    const { models, listSkills } = this.#deps;
    if (kind === 'skill') return reviewSkills(models, listSkills, request);
    return reviewMemory(models, { ...request, memory: await captureAwarenessMemorySnapshot() });
  }
}

function readTurnFacts({ subChatId, inputIds, sourceTurnId }: CompletedTurn): TurnFacts {
  const said = inputIds.map((id) => extractVisibleText(getMessageById(subChatId, id)?.parts ?? []));
  return {
    textLength: said.join('').length,
    toolNames: getToolNames(subChatId, sourceTurnId),
  };
}
