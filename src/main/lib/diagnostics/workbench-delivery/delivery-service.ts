import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode } from '#shared/errors.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import {
  type CancellationSource,
  classifyWorkbenchDelivery,
  collectDeliveryMutationPaths,
  type DeliveryInspection,
  type TurnOutcome,
  type WorkbenchDeliveryRecord,
} from './delivery-record.ts';

const maxTurns = 256;
const maxEarlyCancellations = 256;
const earlyCancellationMs = 5 * 60 * 1000;
const maxPathsOfTurn = 500;

export interface DeliveryTurn {
  turnId: string;
  chatId: string;
  subChatId: string;
  workbenchId: string;
  /** The answer, which a repeated turn replaces. */
  attemptId: string;
  startedAtMs: number;
  /** Where the agent works. Relative paths begin there. */
  workDirectory?: string;
}

/** What a turn has done, for the inspector of its workbench. */
export interface DeliveryObservation {
  turn: DeliveryTurn;
  /** Files that the turn has presented as results. */
  artifactPaths: readonly string[];
  /** Files that its tools have written. */
  mutationPaths: readonly string[];
  failedMutationPaths: readonly string[];
}

export type DeliveryInspector = (observation: DeliveryObservation) => Promise<DeliveryInspection>;

/** Knows what counts as delivered on a workbench. Without an inspector of its own, the written files decide. */
export class WorkbenchDeliveryRegistry {
  readonly #inspectors = new Map<string, DeliveryInspector>();

  register(workbenchId: string, inspector: DeliveryInspector): Dispose {
    this.#inspectors.set(workbenchId, inspector);
    return () => void this.#inspectors.delete(workbenchId);
  }

  find(workbenchId: string): DeliveryInspector {
    return this.#inspectors.get(workbenchId) ?? inspectWrittenFiles;
  }
}

/** Workbenches add their inspectors here. */
export const workbenchDeliveryRegistry = new WorkbenchDeliveryRegistry();

interface TrackedTurn {
  turn: DeliveryTurn;
  artifactPaths: Set<string>;
  /** The files that each tool call has written. */
  callPaths: Map<string, Set<string>>;
  /** Calls that delete or move files. */
  removals: Set<string>;
  failedCalls: Set<string>;
  isWaitingForUser: boolean;
  isRejected: boolean;
  cancellationSource?: CancellationSource;
}

interface Deps {
  repository: { save: (record: WorkbenchDeliveryRecord) => Promise<void> };
  registry: Pick<WorkbenchDeliveryRegistry, 'find'>;
  onError: (error: unknown) => void;
}

/** Records whether turns on workbenches have delivered what they were asked for. */
export class WorkbenchDeliveryService {
  readonly #deps: Deps;
  readonly #turns = new Map<string, TrackedTurn>();
  readonly #earlyCancellations = new Map<string, { source: CancellationSource; atMs: number }>();
  #isStopped = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  start(context: DeliveryTurn): void {
    const { turnId } = context;
    if (this.#isStopped || this.#turns.has(turnId) || this.#turns.size >= maxTurns) return;
    const early = this.#earlyCancellations.get(turnId);
    this.#earlyCancellations.delete(turnId);
    const isRecent = early && Date.now() - early.atMs < earlyCancellationMs;
    this.#turns.set(turnId, {
      turn: { ...context },
      artifactPaths: new Set(),
      callPaths: new Map(),
      removals: new Set(),
      failedCalls: new Set(),
      isWaitingForUser: false,
      isRejected: false,
      ...(isRecent && { cancellationSource: early.source }),
    });
  }

  /** Notes who has cancelled a turn, which may not have started yet. The user's decision counts most. */
  markCancellation(turnId: string, source: CancellationSource): void {
    const tracked = this.#turns.get(turnId);
    if (tracked) {
      if (tracked.cancellationSource !== 'user') tracked.cancellationSource = source;
      return;
    }
    if (this.#isStopped) return;
    const earlier = this.#earlyCancellations.get(turnId);
    const [oldest] = this.#earlyCancellations.keys();
    if (
      !earlier &&
      oldest !== undefined &&
      this.#earlyCancellations.size >= maxEarlyCancellations
    ) {
      this.#earlyCancellations.delete(oldest);
    }
    this.#earlyCancellations.set(turnId, {
      source: earlier?.source === 'user' ? 'user' : source,
      atMs: Date.now(),
    });
  }

  /** Records the result of a turn when it ends. */
  observe(event: AgentTurnEvent): void {
    const outcome = outcomes[event.type];
    const tracked = outcome && this.#turns.get(event.turnId);
    if (!tracked) return;
    this.#turns.delete(event.turnId);
    this.#record(tracked, outcome, Date.now()).catch(this.#deps.onError);
  }

  /** Notes which files a turn writes and what it asks the user. */
  observeStep(turnId: string, event: SessionEvent): void {
    const tracked = this.#turns.get(turnId);
    if (!tracked) return;
    noteCall(tracked, event);
    if (event.type === 'artifact-available') {
      const { path: file } = event.artifact;
      if (file && tracked.artifactPaths.size < maxPathsOfTurn) tracked.artifactPaths.add(file);
    } else if (event.type === 'permission-result') {
      tracked.isRejected = !event.approved && event.isUnanswered !== true;
    } else if (event.type === 'message-metadata') {
      const { isWaitingForUser } = event.messageMetadata;
      if (typeof isWaitingForUser === 'boolean') tracked.isWaitingForUser = isWaitingForUser;
    }
  }

  /** Forgets the turns that are still running. */
  stop(): void {
    this.#isStopped = true;
    this.#turns.clear();
    this.#earlyCancellations.clear();
  }

  async #record(tracked: TrackedTurn, outcome: TurnOutcome, endedAtMs: number): Promise<void> {
    const { turn, artifactPaths, callPaths, removals, failedCalls } = tracked;
    const { workDirectory, ...ids } = turn;
    const resolve = (files: Iterable<string>): string[] =>
      [...files].map((file) => path.resolve(workDirectory ?? '', file));
    const written = new Set<string>();
    const failed = new Set<string>();
    for (const [callId, paths] of callPaths) {
      if (removals.has(callId)) continue;
      for (const file of resolve(paths)) (failedCalls.has(callId) ? failed : written).add(file);
    }
    const inspection = await this.#deps.registry.find(turn.workbenchId)({
      turn,
      artifactPaths: resolve(artifactPaths),
      mutationPaths: [...written],
      failedMutationPaths: [...failed].filter((file) => !written.has(file)),
    });
    await this.#deps.repository.save({
      version: 1,
      ...ids,
      endedAtMs,
      outcome: classifyWorkbenchDelivery(inspection, outcome, {
        cancellationSource: tracked.cancellationSource,
        awaitingInput: tracked.isWaitingForUser,
        rejected: tracked.isRejected,
      }),
      inspection,
    });
  }
}

const outcomes: Partial<Record<AgentTurnEvent['type'], TurnOutcome>> = {
  'turn.completed': 'completed',
  'turn.failed': 'failed',
  'turn.cancelled': 'cancelled',
};

function noteCall(tracked: TrackedTurn, event: SessionEvent): void {
  if (event.type === 'tool-input-available') {
    notePaths(tracked, event.toolCallId, event);
  } else if (event.type === 'tool-diff-available') {
    notePaths(tracked, event.toolCallId, { toolDiffs: [event.diff] });
  } else if (event.type === 'tool-call-metadata-updated') {
    const { toolCallId, metadata } = event;
    const isRemoval = metadata.kind === 'delete' || metadata.kind === 'move';
    if (isRemoval) tracked.removals.add(toolCallId);
    notePaths(tracked, toolCallId, { toolMetadata: metadata });
  } else if (event.type === 'tool-output-error') {
    tracked.failedCalls.add(event.toolCallId);
  }
}

function notePaths(
  { callPaths }: TrackedTurn,
  callId: string,
  call: Parameters<typeof collectDeliveryMutationPaths>[0],
): void {
  const paths = collectDeliveryMutationPaths(call);
  if (paths.length === 0) return;
  const known = callPaths.get(callId) ?? new Set();
  const count = [...callPaths.values()].reduce((sum, { size }) => sum + size, 0);
  for (const file of paths.slice(0, Math.max(0, maxPathsOfTurn - count))) known.add(file);
  callPaths.set(callId, known);
}

/** Looks whether the files of a turn are there. What is neither presented nor there any more was an aid. */
async function inspectWrittenFiles({
  artifactPaths,
  mutationPaths,
  failedMutationPaths,
}: DeliveryObservation): Promise<DeliveryInspection> {
  const files = new Set([...artifactPaths, ...mutationPaths, ...failedMutationPaths]);
  const units = await Promise.all(
    [...files].map(async (file) => {
      const state = await inspectFile(file);
      const isWanted = artifactPaths.includes(file) || failedMutationPaths.includes(file);
      return {
        id: file,
        path: file,
        required: isWanted || state !== 'missing',
        state: failedMutationPaths.includes(file) ? ('invalid' as const) : state,
        reasons: failedMutationPaths.includes(file) ? ['write_failed'] : [],
      };
    }),
  );
  if (units.length === 0) {
    return {
      scope: 'unresolved',
      requirementsKnown: false,
      closed: true,
      units,
      activity: 'non_delivery',
    };
  }
  return { scope: 'observed_outputs', requirementsKnown: true, closed: true, units };
}

async function inspectFile(file: string): Promise<'valid' | 'invalid' | 'missing' | 'unverified'> {
  try {
    const found = await stat(file);
    return found.isFile() && found.size > 0 ? 'valid' : 'invalid';
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'missing' : 'unverified';
  }
}
