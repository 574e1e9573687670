import { randomUUID } from 'node:crypto';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { canonicalJson } from '#shared/json.ts';
import { type ContextEntry, contextEntrySchema, renderContext } from './review-context.ts';
import { type Assessment, buildReviewPrompt, parseAssessment } from './review-prompt.ts';
import type { ReviewSlots } from './review-slots.ts';

export interface ReviewOutcome {
  status: 'completed' | 'error' | 'timeout';
  reviewId: string;
  assessment?: Assessment;
  interruptTurn?: boolean;
  timeoutStage?: 'queue' | 'model';
  errorCode?: 'action_too_large' | 'invalid_assessment' | 'model_failed';
  preparedReused?: boolean;
  preparedDiscarded?: boolean;
}

export interface ReviewEvent {
  type: 'session_reset' | 'review_started' | 'review_finished';
  epoch: number;
  reason?: string;
  reviewId?: string;
  contextMode?: 'full';
  sessionKind?: 'foreground' | 'prepared';
}

export interface SessionConfig {
  model: string;
  deadlineMs: number;
  failurePolicy: 'allow_turn' | 'legacy';
  timeoutPolicy: 'ask' | 'allow' | 'deny';
}

interface Deps {
  config: SessionConfig;
  prompt: string;
  slots: ReviewSlots;
  askModel: (request: {
    reviewId: string;
    systemPrompt: string;
    prompt: string;
    signal: AbortSignal;
  }) => Promise<string>;
  onEvent: (event: ReviewEvent) => void;
}

interface Breaker {
  consecutive: number;
  /** Holds true for each refusal. */
  recent: boolean[];
}

interface ReviewSnapshot {
  version: number;
  model: string;
  policyDigest: string;
  historyVersion: string;
  entries: ContextEntry[];
  messages: string[];
  cursor: number;
  epoch: number;
  unavailableTurns?: string[];
  breakers?: [string, Breaker][];
}

/** A longer action is never cut to fit, because the cut could hide what it does. */
const maxActionCharacters = 24_000;
const maxRememberedReviews = 8;
const breakerLimits = { consecutive: 3, recent: 10, window: 50 };

/** Holds what the review model knows about one conversation, and asks it about actions. */
export class AutoModeSession {
  readonly config: SessionConfig;
  readonly #deps: Deps;
  #historyVersion = '';
  #entries = new Map<string, ContextEntry>();
  /** The latest reviews, so that the model recognises an attempt to get around a refusal. */
  #messages: string[] = [];
  /** The number of entries that the latest review saw. */
  #cursor = 0;
  #epoch = 0;
  #unavailableTurns = new Set<string>();
  #breakers = new Map<string, Breaker>();
  #preparations = new AbortController();
  #running = 0;
  #closed = false;
  /** True after a time-out, until an answer comes or the user speaks. Nobody should wait for each action again. */
  #isUnresponsive = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.config = deps.config;
  }

  /** Adds entries. Throws if one is malformed or changes what its id stood for. */
  appendContext({
    historyVersion,
    entries,
  }: {
    historyVersion: string;
    entries: readonly ContextEntry[];
  }): void {
    if (this.#closed) throw new Error('Review session is closed');
    if (historyVersion !== this.#historyVersion) {
      this.reset('history_version_changed');
      this.#entries.clear();
      this.#historyVersion = historyVersion;
    }
    for (const given of entries) {
      const entry = contextEntrySchema.safeParse(given).data;
      if (!entry) throw new Error('Invalid context entry');
      const known = this.#entries.get(entry.id);
      if (known && canonicalJson(known) !== canonicalJson(entry)) {
        throw new Error('Context entries are immutable; replace history using a new version');
      }
      if (!known && (entry.role === 'user' || entry.role === 'developer')) {
        this.discardPreparedReviews();
        this.#isUnresponsive = false;
      }
      this.#entries.set(entry.id, entry);
    }
  }

  listEntries(): ContextEntry[] {
    return [...this.#entries.values()];
  }

  /** Asks the model about an action. Failures are reported in the outcome; it never rejects. */
  async review(
    action: string,
    callerSignal: AbortSignal,
    sessionKind: 'foreground' | 'prepared',
  ): Promise<ReviewOutcome> {
    const reviewId = randomUUID();
    const isPrepared = sessionKind === 'prepared';
    const signal = isPrepared
      ? AbortSignal.any([callerSignal, this.#preparations.signal])
      : callerSignal;
    if (action.length > maxActionCharacters)
      return { status: 'error', reviewId, errorCode: 'action_too_large' };
    const event = { reviewId, contextMode: 'full', sessionKind, epoch: this.#epoch } as const;
    let timeoutStage: ReviewOutcome['timeoutStage'] = 'queue';
    const ask = (deadline: AbortSignal) =>
      this.#deps.slots.run(deadline, !isPrepared, () => {
        timeoutStage = 'model';
        return this.#assess(reviewId, action, deadline);
      });
    const deadlineMs = this.config.deadlineMs / (this.#isUnresponsive ? 10 : 1);
    this.#running += 1;
    this.#deps.onEvent({ ...event, type: 'review_started' });
    try {
      const assessment = await withDeadline(deadlineMs, ask, { signal });
      this.#isUnresponsive = false;
      if (!assessment) return { status: 'error', reviewId, errorCode: 'invalid_assessment' };
      return { status: 'completed', reviewId, assessment };
    } catch (error) {
      if (error instanceof DeadlineError) {
        this.#isUnresponsive = true;
        return { status: 'timeout', reviewId, timeoutStage };
      }
      return { status: 'error', reviewId, errorCode: 'model_failed' };
    } finally {
      this.#running -= 1;
      this.#deps.onEvent({ ...event, type: 'review_finished' });
    }
  }

  /** Counts the outcome against its turn, and returns it with `interruptTurn` set if the turn should end. */
  applyOutcome(outcome: ReviewOutcome, turnKey: string): ReviewOutcome {
    const { status, assessment } = outcome;
    const { failurePolicy, timeoutPolicy } = this.config;
    if (status !== 'completed') {
      if (failurePolicy === 'allow_turn' || (status === 'timeout' && timeoutPolicy === 'allow'))
        return outcome;
      this.#unavailableTurns.add(turnKey);
      return { ...outcome, interruptTurn: true };
    }
    if (!assessment) return outcome;
    const isRefusal = assessment.outcome === 'deny';
    const before = this.#breakers.get(turnKey) ?? { consecutive: 0, recent: [] };
    const consecutive = isRefusal ? before.consecutive + 1 : 0;
    const recent = [...before.recent, isRefusal].slice(-breakerLimits.window);
    this.#breakers.set(turnKey, { consecutive, recent });
    const interruptTurn =
      consecutive >= breakerLimits.consecutive ||
      recent.filter(Boolean).length >= breakerLimits.recent;
    return { ...outcome, interruptTurn };
  }

  isUnavailable(turnKey: string): boolean {
    return this.#unavailableTurns.has(turnKey);
  }

  discardPreparedReviews(): void {
    this.#preparations.abort();
    this.#preparations = new AbortController();
  }

  reset(reason: string): void {
    this.discardPreparedReviews();
    this.#messages = [];
    this.#cursor = 0;
    this.#epoch += 1;
    this.#deps.onEvent({ type: 'session_reset', epoch: this.#epoch, reason });
  }

  async snapshot(): Promise<ReviewSnapshot> {
    return structuredClone({
      version: 1,
      model: this.config.model,
      policyDigest: sha256Hex(this.#deps.prompt),
      historyVersion: this.#historyVersion,
      entries: this.listEntries(),
      messages: this.#messages,
      cursor: this.#cursor,
      epoch: this.#epoch,
      unavailableTurns: [...this.#unavailableTurns],
      breakers: [...this.#breakers],
    });
  }

  /** Adopts a snapshot. Throws if it belongs to another model or policy, or the session is in use. */
  async restore(snapshot: ReviewSnapshot): Promise<void> {
    const { version, model, policyDigest, entries, cursor, ...state } = structuredClone(snapshot);
    const isSame =
      version === 1 && model === this.config.model && policyDigest === sha256Hex(this.#deps.prompt);
    if (this.#running > 0 || this.#closed || !isSame)
      throw new Error('Incompatible review snapshot');
    if (cursor < 0 || cursor > entries.length) throw new Error('Invalid snapshot cursor');
    this.reset('snapshot_restore');
    this.#entries = new Map(entries.map((entry) => [entry.id, entry]));
    this.#cursor = cursor;
    this.#messages = state.messages;
    this.#epoch = state.epoch;
    this.#historyVersion = state.historyVersion;
    this.#breakers = new Map(state.breakers);
    this.#unavailableTurns = new Set(state.unavailableTurns);
  }

  close(): void {
    this.#closed = true;
    this.discardPreparedReviews();
  }

  async #assess(
    reviewId: string,
    action: string,
    signal: AbortSignal,
  ): Promise<Assessment | undefined> {
    const { askModel, prompt: systemPrompt } = this.#deps;
    const context = renderContext(this.listEntries());
    const prompt = buildReviewPrompt({ context, earlierReviews: this.#messages, action });
    this.#cursor = this.#entries.size;
    const assessment = parseAssessment(await askModel({ reviewId, systemPrompt, prompt, signal }));
    if (assessment) {
      const message = `${assessment.outcome}: ${action.slice(0, 300)}`;
      this.#messages = [...this.#messages, message].slice(-maxRememberedReviews);
    }
    return assessment;
  }
}
