import { randomUUID } from 'node:crypto';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord } from '#shared/json.ts';
import { VOICE_INPUT_EVENTS } from '#shared/tracking-events/voice-input.ts';
import {
  maxBatchNodes,
  type PageNodeKind,
  pageNodeKinds,
  voiceEntries,
  type VoiceEntry,
} from '#shared/voice/observations.ts';
import { AttemptNodes, type NodeKind, type VoiceNode } from './attempt-nodes.ts';
import { projectVoiceFields, type VoiceFields } from './voice-fields.ts';

interface Environment {
  deployment_env?: string;
  client_mode?: string;
  release_channel?: string;
}

interface Deps {
  environment: Environment;
  version: string;
  /** The source commit of the build, if it is known. */
  revision?: string;
  track: (event: TrackingEvent) => void;
  /** Wall clock in milliseconds. */
  now: () => number;
  /** A clock that never goes back. */
  monotonic: () => number;
  /** Returns a function that cancels the call. */
  schedule: (callback: () => void, ms: number) => Dispose;
  log: (record: Record<string, unknown>) => void;
}

interface AttemptContext {
  attempt_started_at: number;
  app_version: string;
  build_revision: string;
  deployment_env: string;
  client_mode: string;
  release_channel: string;
  traffic_type: 'test' | 'normal' | 'unknown';
}

interface AttemptStart {
  context: AttemptContext;
  valid: () => boolean;
}

interface Attempt {
  id: string;
  lease: string;
  owner: string;
  valid: () => boolean;
  context: AttemptContext;
  nodes: AttemptNodes;
  /** The highest `seq` that the page has sent. */
  seq: number;
  /** How many numbers the page has skipped. */
  gaps: number;
  sealed: boolean;
  cancelSeal?: Dispose;
  summarized: boolean;
  nativeSeq: number;
  startedMono: number;
}

interface Batch {
  dropped: number;
  nodes: { seq: number; kind: PageNodeKind; fields: VoiceFields }[];
}

const maxStartsPerWindow = 4;
const maxBatchesPerWindow = 16;
const rateWindowMs = 1000;
const maxStarts = 32;
const startLifetimeMs = 1_800_000;
const maxAttempts = 32;
const maxStateBytes = 261_120;
const maxTombstones = 1024;
const sealDelayMs = 250;
const attemptId = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

/**
 * Records how dictations went, from the click to the text, but nothing of what was said. A page reports an attempt and
 * then its nodes. Whatever is invalid, late or too much is refused, and counted where it could be missed.
 */
export class VoiceObservationService {
  readonly #deps: Deps;
  readonly #starts = new Map<string, Map<string, AttemptStart>>();
  /** Finished attempts, which cannot start again. */
  readonly #tombstones = new Set<string>();
  readonly #attempts = new Map<string, Attempt>();
  readonly #rates = new Map<string, number[]>();
  #rejected = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  context(attemptStartedAt: number, entry: VoiceEntry): AttemptContext {
    const { environment, version, revision } = this.#deps;
    const { deployment_env, client_mode, release_channel } = environment;
    const isTest = client_mode === 'dev' || entry === 'debug' || entry === 'automation';
    const usual = entry === 'chat_input' ? 'normal' : 'unknown';
    return {
      attempt_started_at: attemptStartedAt,
      app_version: version,
      build_revision: revision || 'unknown',
      deployment_env: deployment_env || 'unknown',
      client_mode: client_mode || 'unknown',
      release_channel: release_channel || 'unknown',
      traffic_type: isTest ? 'test' : usual,
    };
  }

  /** Notes that a page begins an attempt, and counts it. `valid` tells whether the page is still there. */
  start(id: string, owner: string, valid: () => boolean, payload: unknown): boolean {
    if (!this.#rate(owner, 'start', maxStartsPerWindow) || !attemptId.test(id) || !valid()) {
      return false;
    }
    const entry = isRecord(payload)
      ? voiceEntries.find((each) => each === payload.entry)
      : undefined;
    if (!entry) return false;
    this.#prune();
    const starts = this.#starts.get(owner) ?? new Map<string, AttemptStart>();
    const isKnown = Array.from(this.#attempts.values()).some((attempt) => attempt.id === id);
    if (starts.has(id) || this.#tombstones.has(id) || isKnown) return false;
    const startedAt = this.#deps.now();
    const context = this.context(startedAt, entry);
    while (starts.size >= maxStarts) starts.delete(starts.keys().next().value!);
    starts.set(id, { context, valid });
    this.#starts.set(owner, starts);
    this.#report(id, context);
    return true;
  }

  /** Opens the record of a started attempt, and returns the lease with which the page adds to it. */
  open(id: string, owner: string): string | undefined {
    const starts = this.#starts.get(owner);
    const start = starts?.get(id);
    if (!start?.valid()) return undefined;
    starts!.delete(id);
    const lease = randomUUID();
    this.#attempts.set(lease, {
      ...start,
      id,
      lease,
      owner,
      nodes: new AttemptNodes(),
      seq: 0,
      gaps: 0,
      sealed: false,
      summarized: false,
      nativeSeq: 1,
      startedMono: this.#deps.monotonic(),
    });
    this.#budget();
    return lease;
  }

  /** Adds what a page has observed. */
  accept(lease: string, owner: string, input: unknown): boolean {
    if (!this.#rate(owner, 'batch', maxBatchesPerWindow)) return false;
    this.#prune();
    const attempt = this.#attempts.get(lease);
    if (!attempt || attempt.owner !== owner || !attempt.valid()) return false;
    const batch = validateVoiceBatch(input);
    if (!batch) {
      this.#rejected += 1;
      return false;
    }
    attempt.nodes.dropped = Math.max(attempt.nodes.dropped, batch.dropped);
    for (const { seq, kind, fields } of batch.nodes) {
      if (seq <= attempt.seq) continue;
      attempt.gaps += seq - attempt.seq - 1;
      attempt.seq = seq;
      const observedAtMs = this.#deps.now();
      this.#append(attempt, { ...fields, kind, clock: 'renderer', observedAtMs, seq });
      if (kind === 'attempt_finished' && !attempt.sealed) this.#seal(attempt);
    }
    this.#budget();
    return true;
  }

  /** Adds what the main process has observed of a page's attempt. */
  native(id: string, owner: string, kind: NodeKind, input: unknown): void {
    const attempt = Array.from(this.#attempts.values()).find(
      (each) => each.id === id && each.owner === owner && each.valid(),
    );
    if (!attempt) return;
    const fields = projectVoiceFields(input);
    const { responseBytes, statusCode } = fields;
    const known = attempt.nodes.all.find(
      (node) => node.kind === kind && node.operation === fields.operation && node.clock === 'main',
    );
    const firstFailureStatus =
      known?.firstFailureStatus ?? (statusCode === 200 ? undefined : statusCode);
    this.#append(attempt, {
      ...fields,
      kind,
      clock: 'main',
      observedAtMs: this.#deps.now(),
      seq: attempt.nativeSeq++,
      elapsedMs: Math.max(0, this.#deps.monotonic() - attempt.startedMono),
      count: Number(known?.count ?? 0) + 1,
      ...(kind === 'gateway_response' &&
        responseBytes !== undefined && {
          maxResponseBytes: Math.max(Number(known?.maxResponseBytes ?? 0), Number(responseBytes)),
        }),
      ...(firstFailureStatus !== undefined && { firstFailureStatus }),
    });
    this.#budget();
  }

  /** Returns what is known of the recent attempts, for a diagnostic report. */
  exportTasks() {
    return {
      schemaVersion: 1,
      rejected: this.#rejected,
      attempts: Array.from(this.#attempts.values(), (attempt) => ({
        ...describe(attempt),
        ...attempt.context,
        sealed: attempt.sealed,
        nodes: attempt.nodes.all,
      })),
    };
  }

  #report(id: string, context: AttemptContext): void {
    const event = {
      ...context,
      event_type: VOICE_INPUT_EVENTS.ATTEMPT_STARTED,
      event_name: VOICE_INPUT_EVENTS.ATTEMPT_STARTED,
      schema_v: 2,
      voice_attempt_id: id,
      timestamp: context.attempt_started_at,
    };
    this.#deps.log({ ...event, reporting: 'public_transport_invoked_only' });
    try {
      this.#deps.track(event);
    } catch {
      this.#rejected += 1;
    }
  }

  #seal(attempt: Attempt): void {
    attempt.sealed = true;
    this.#remember(attempt.id);
    // The last answers of the services may still be on their way.
    attempt.cancelSeal = this.#deps.schedule(() => this.#summarize(attempt, false), sealDelayMs);
  }

  #remember(id: string): void {
    this.#tombstones.add(id);
    const [oldest] = this.#tombstones;
    if (this.#tombstones.size > maxTombstones) this.#tombstones.delete(oldest!);
  }

  #summarize(attempt: Attempt, isAbandoned: boolean): void {
    attempt.cancelSeal?.();
    if (attempt.summarized) return;
    attempt.summarized = true;
    this.#remember(attempt.id);
    const durationMs = Math.max(0, this.#deps.monotonic() - attempt.startedMono);
    const aggregates = attempt.nodes.aggregates;
    const summary = { ...describe(attempt), isAbandoned, durationMs, aggregates };
    this.#deps.log({ schemaVersion: 1, ...summary });
  }

  /** Forgets starts that are too old, and closes attempts whose page or identity is gone. */
  #prune(): void {
    const now = this.#deps.now();
    for (const [owner, starts] of this.#starts) {
      for (const [id, { context, valid }] of starts) {
        const isOld = now - context.attempt_started_at >= startLifetimeMs;
        if (isOld || !valid()) starts.delete(id);
      }
      if (starts.size === 0) this.#starts.delete(owner);
    }
    for (const attempt of this.#attempts.values()) {
      if (!attempt.summarized && !attempt.valid()) this.#summarize(attempt, true);
    }
  }

  #append(attempt: Attempt, node: VoiceNode): void {
    if (!attempt.nodes.add(node)) return;
    const receivedAt = new Date(this.#deps.now()).toISOString();
    this.#deps.log({ schemaVersion: 1, voiceAttemptId: attempt.id, receivedAt, ...node });
  }

  #budget(): void {
    while (this.#attempts.size > maxAttempts || this.#exceedsStateLimit()) {
      const attempts = Array.from(this.#attempts.values());
      const done = attempts.find(({ summarized }) => summarized);
      if (done) {
        this.#attempts.delete(done.lease);
        continue;
      }
      if (!attempts.some(({ nodes }) => nodes.dropOptional())) return;
    }
  }

  #exceedsStateLimit(): boolean {
    return Buffer.byteLength(JSON.stringify(this.exportTasks())) > maxStateBytes;
  }

  /** Returns false if the owner has called too often. */
  #rate(owner: string, kind: string, limit: number): boolean {
    const since = this.#deps.monotonic() - rateWindowMs;
    for (const [key, times] of this.#rates) if (times.at(-1)! <= since) this.#rates.delete(key);
    const key = `${kind}:${owner}`;
    const recent = (this.#rates.get(key) ?? []).filter((time) => time > since);
    if (recent.length >= limit) return false;
    this.#rates.set(key, [...recent, this.#deps.monotonic()]);
    return true;
  }
}

/** Returns undefined unless the batch has the agreed form. Fields that are not known are left out. */
export function validateVoiceBatch(input: unknown): Batch | undefined {
  if (!isRecord(input) || !isSeq(input.dropped) || !Array.isArray(input.nodes)) return undefined;
  if (input.nodes.length > maxBatchNodes) return undefined;
  const nodes = input.nodes.map((node: unknown) => {
    const kind = isRecord(node) ? pageNodeKinds.find((each) => each === node.kind) : undefined;
    if (!isRecord(node) || !kind || !isSeq(node.seq)) return undefined;
    return { seq: node.seq, kind, fields: projectVoiceFields(node.fields) };
  });
  const valid = nodes.filter((node) => node !== undefined);
  return valid.length === nodes.length ? { dropped: input.dropped, nodes: valid } : undefined;
}

function isSeq(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function describe({ id, nodes, gaps, summarized }: Attempt) {
  const { all, dropped } = nodes;
  return { voiceAttemptId: id, nodeCount: all.length, gaps, dropped, summarized };
}
