import type { IdentityEncryptionProvider } from '#main/auth/credential/identity-safe-storage.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { absentOrTrue, exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { vacuumFreelistWithinBudget } from '#main/lib/data/db/vacuum.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type OpenToolCall, toTrajectoryFact, toUnfinishedCall } from './event-facts.ts';
import {
  appendTrajectoryFacts,
  listRecentTrajectoryTurns,
  listTrajectoryFacts,
  pruneTrajectoryByAge,
  pruneTrajectoryToBudget,
  purgeLegacyTrajectoryFacts,
  type TrajectoryFact,
} from './trajectory-store.ts';

/** Starts each payload. The encrypted JSON text follows. */
const metadataPrefix = Buffer.from('nuvikwork-trajectory:1:');

const defaultRetentionMs = 14 * 24 * 60 * 60_000;
const defaultLimits = {
  /** The facts of all running turns that are kept in memory. */
  maxPendingFacts: 500,
  maxPendingBytes: 1024 * 1024,
  pruneIntervalMs: 60 * 60_000,
  maxBytes: 16 * 1024 * 1024,
  maxRecords: 20_000,
};

const recordingGate = defineGate({
  key: 'agent-trajectory.enabled',
  defaultValue: true,
  rule: absentOrTrue,
});
/** The texts of conversations are stored with them, so the ledger does not need them again. */
const contentGate = defineGate({
  key: 'agent-trajectory.content.enabled',
  defaultValue: false,
  rule: exactlyTrue,
});

const defaultStore = {
  append: appendTrajectoryFacts,
  list: listTrajectoryFacts,
  listRecentTurns: listRecentTrajectoryTurns,
  purgeLegacy: purgeLegacyTrajectoryFacts,
  pruneByAge: pruneTrajectoryByAge,
  pruneToBudget: pruneTrajectoryToBudget,
  vacuum: () => vacuumFreelistWithinBudget(getDatabase().$client),
};

interface PendingTurn {
  turnId: string;
  facts: TrajectoryFact[];
  toolCalls: Map<string, OpenToolCall>;
  /** The size of the facts. */
  bytes: number;
  /** Set once a fact could not be encrypted. The rest of the turn is not recorded. */
  isUnencryptable?: boolean;
}

interface TrajectoryRecord {
  seq: number;
  eventType: string;
  sourceEventId: string;
  occurredAt: Date;
  body: unknown;
  /** Why the fact includes texts of the conversation. */
  captureReasons: string[];
}

interface Settings {
  encryption: Pick<IdentityEncryptionProvider, 'encryptString' | 'decryptString'>;
  stream: Pick<AgentTurnEventStream, 'subscribe'>;
  isRecording?: () => boolean;
  allowContent?: () => boolean;
  retentionMs?: number;
  limits?: Partial<typeof defaultLimits>;
  store?: Partial<typeof defaultStore>;
  now?: () => number;
  log?: CategoryLogger;
}

/** Records what the agent does in each turn, encrypted, so that a problem can be understood later. */
export class AgentTrajectoryLedger {
  readonly #settings: Required<Omit<Settings, 'limits' | 'store'>>;
  readonly #limits: typeof defaultLimits;
  readonly #store: typeof defaultStore;
  /** By conversation, the one that was opened first in front. */
  readonly #pending = new Map<string, PendingTurn>();
  /** The turns that are not recorded, by conversation. */
  readonly #missed = new Map<string, string>();
  #chain: Promise<void> = Promise.resolve();
  #prunedAt: number | undefined;
  #unsubscribe: Dispose | undefined;

  constructor({ limits, store, ...settings }: Settings) {
    this.#settings = {
      isRecording: recordingGate.get,
      allowContent: contentGate.get,
      retentionMs: defaultRetentionMs,
      now: Date.now,
      log: createCategoryLogger('AgentTrajectory'),
      ...settings,
    };
    this.#limits = { ...defaultLimits, ...limits };
    this.#store = { ...defaultStore, ...store };
  }

  start(): void {
    this.#unsubscribe ??= this.#settings.stream.subscribe((subChatId, event) =>
      this.#observe(subChatId, event),
    );
  }

  /** Stores what is still in memory. */
  async stop(): Promise<void> {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
    for (const [subChatId, pending] of this.#pending) {
      void this.write(pending, subChatId, { drain: true });
    }
    this.#pending.clear();
    await this.#chain;
  }

  /** Returns the facts of a turn that can be decrypted on this computer. */
  readTurn(subChatId: string, turnId: string): TrajectoryRecord[] {
    const { encryption, log } = this.#settings;
    return this.#store.list({ subChatId, turnId }).flatMap(({ payload, ...fact }) => {
      if (!payload.subarray(0, metadataPrefix.length).equals(metadataPrefix)) return [];
      try {
        const text = encryption.decryptString(payload.subarray(metadataPrefix.length));
        const content: unknown = JSON.parse(text);
        const { body, captureReasons } = isRecord(content) ? content : {};
        const reasons = Array.isArray(captureReasons) ? (captureReasons as unknown[]) : [];
        return {
          ...fact,
          body,
          captureReasons: reasons.filter((reason) => typeof reason === 'string'),
        };
      } catch {
        const data = { turnId: turnId.slice(-8), seq: fact.seq, failure: true };
        log.warn('Failed to decrypt trajectory fact', data);
        return [];
      }
    });
  }

  /** Returns the latest turns of a conversation as plain JSON, for a diagnostic package. */
  async readRecentTurns(
    subChatId: string,
    limit = 5,
  ): Promise<
    { turnId: string; facts: (Omit<TrajectoryRecord, 'occurredAt'> & { at: string })[] }[]
  > {
    const pending = this.#pending.get(subChatId);
    if (pending) void this.write(pending, subChatId);
    await this.#chain;
    return this.#store.listRecentTurns(subChatId, limit).map((turnId) => ({
      turnId,
      facts: this.readTurn(subChatId, turnId).map(({ occurredAt, ...fact }) => ({
        ...fact,
        at: occurredAt.toISOString(),
      })),
    }));
  }

  /** Returns the record of the conversation's current turn, or undefined if the turn is not recorded. */
  turn(subChatId: string, turnId: string): PendingTurn | undefined {
    const current = this.#pending.get(subChatId);
    if (current?.turnId === turnId) return current;
    if (current) this.#close(subChatId, current);
    if (this.#missed.get(subChatId) === turnId) return undefined;
    if (!this.#settings.isRecording()) {
      // Also if the gate opens meanwhile: half a turn would mislead whoever reads it.
      this.#missed.set(subChatId, turnId);
      return undefined;
    }
    this.#missed.delete(subChatId);
    this.#makeRoom();
    const pending: PendingTurn = { turnId, facts: [], toolCalls: new Map(), bytes: 0 };
    this.#pending.set(subChatId, pending);
    return pending;
  }

  /** Queues the collected facts for storage. With `drain`, the open tool calls are recorded as unfinished. */
  write(pending: PendingTurn, subChatId: string, { drain = false } = {}): Promise<void> {
    const { turnId, toolCalls } = pending;
    if (drain) {
      for (const [callId, call] of toolCalls) {
        this.#addFact(pending, toUnfinishedCall(turnId, callId, call, this.#settings.now()));
      }
      toolCalls.clear();
    }
    const { facts } = pending;
    if (facts.length === 0) return this.#chain;
    pending.facts = [];
    pending.bytes = 0;
    this.#chain = this.#chain.then(() => {
      this.pruneIfDue();
      try {
        this.#store.append({ subChatId, turnId, facts });
      } catch {
        const data = { turnId: turnId.slice(-8), count: facts.length, failure: true };
        this.#settings.log.warn('Failed to append trajectory facts', data);
      }
    });
    return this.#chain;
  }

  /** Removes old facts, at most once in each interval. Never throws. */
  pruneIfDue(): void {
    const { now, retentionMs, log } = this.#settings;
    const { pruneIntervalMs, maxBytes, maxRecords } = this.#limits;
    const isFirst = this.#prunedAt === undefined;
    if (this.#prunedAt !== undefined && now() - this.#prunedAt < pruneIntervalMs) return;
    this.#prunedAt = now();
    try {
      const legacy = isFirst ? this.#store.purgeLegacy(metadataPrefix) : 0;
      const removed = legacy + this.#store.pruneByAge(new Date(now() - retentionMs));
      const budgeted = this.#store.pruneToBudget({ maxBytes, maxRecords });
      if (removed + budgeted > 0) log.info('Pruned trajectory facts', { removed, budgeted });
      const { batches, freedBytes, stoppedBy } = this.#store.vacuum();
      if (batches > 0) log.info('Reclaimed freelist pages', { batches, freedBytes, stoppedBy });
    } catch {
      log.warn('Trajectory retention prune failed', { failure: true });
    }
  }

  #observe(subChatId: string, event: AgentTurnEvent): void {
    // There is one for each piece of text, and the whole segment follows.
    if (event.type === 'assistant.delta') return;
    const isTerminal = ['turn.completed', 'turn.failed', 'turn.cancelled'].includes(event.type);
    const pending = this.turn(subChatId, event.turnId);
    if (pending) {
      const { now, allowContent } = this.#settings;
      const options = { now: now(), allowContent: allowContent() };
      const fact = toTrajectoryFact(event, pending.toolCalls, options);
      if (fact) this.#addFact(pending, fact);
      if (isTerminal) this.#close(subChatId, pending);
      else this.#makeRoom();
    }
    if (isTerminal) this.#missed.delete(subChatId);
  }

  #addFact(pending: PendingTurn, fact: NonNullable<ReturnType<typeof toTrajectoryFact>>): void {
    const { eventType, sourceEventId, occurredAt, ...content } = fact;
    if (pending.isUnencryptable) return;
    try {
      const encrypted = this.#settings.encryption.encryptString(JSON.stringify(content));
      const payload = Buffer.concat([metadataPrefix, encrypted]);
      pending.facts.push({ eventType, sourceEventId, payload, occurredAt });
      pending.bytes += payload.length;
    } catch {
      // The keyring is locked, for example. Each attempt would ask it again.
      pending.isUnencryptable = true;
      const data = { turnId: pending.turnId.slice(-8), failure: true };
      this.#settings.log.warn('Failed to encrypt trajectory fact', data);
    }
  }

  #close(subChatId: string, pending: PendingTurn): void {
    this.#pending.delete(subChatId);
    void this.write(pending, subChatId, { drain: true });
  }

  /** Stores the facts of the turns that were opened first, until the others are within the limits. */
  #makeRoom(): void {
    const { maxPendingFacts, maxPendingBytes } = this.#limits;
    let facts = 0;
    let bytes = 0;
    for (const pending of this.#pending.values()) {
      facts += pending.facts.length;
      bytes += pending.bytes;
    }
    for (const [subChatId, pending] of this.#pending) {
      if (facts <= maxPendingFacts && bytes <= maxPendingBytes) return;
      facts -= pending.facts.length;
      bytes -= pending.bytes;
      void this.write(pending, subChatId);
    }
  }
}
