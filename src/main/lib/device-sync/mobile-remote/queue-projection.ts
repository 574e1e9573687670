import { EDITABLE_QUEUE_STATES } from '#main/lib/data/turn-inputs/turn-input.ts';
import type {
  TurnInputQueueItem,
  TurnInputQueueSnapshot,
} from '#shared/chat-session/turn-queue.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import { cutText } from '#shared/cut-text.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';
import { trailingPathRunStart } from './frames/outbound-text.ts';
import { cleanMessageBody, type ProjectionContext } from './frames/projection-context.ts';
import { userBlocks } from './frames/turn-frames.ts';
import { attachedFiles } from './frames/user-message-text.ts';

type ItemState = 'queued' | 'starting' | 'failed';

/** A message that waits for its turn, as a phone shows it. */
export interface RemoteQueueItem {
  inputId: string;
  revision: number;
  state: ItemState;
  /** How the attempt to send the message into the running turn stands. */
  steer: string | null;
  queuedReason: string | null;
  editing: boolean;
  editOwner: 'desktop' | null;
  position: number;
  reorderable: boolean;
  summary: string;
  attachmentCount: number;
  externalTurnId: string | null;
  error: { message: string; reason: string | null } | null;
  allowedActions: QueueAction[];
}

export interface RemoteQueue {
  revision: number;
  /** How many messages will still run. */
  depth: number;
  maxDepth: number;
  paused: boolean;
  pauseReason: string | null;
  activeTurnId: string | null;
  capabilities: QueueCapabilities;
  items: RemoteQueueItem[];
}

type QueueAction = 'remove';

export interface QueueCapabilities {
  resume: boolean;
  remove: boolean;
}

interface QueueContext {
  capabilities: QueueCapabilities;
  activeTurnId: string | null;
  projection: ProjectionContext;
}

export const maxRemoteQueueDepth = 20;

const itemStates: Partial<Record<TurnInputState, ItemState>> = {
  queued: 'queued',
  starting: 'starting',
  steering: 'starting',
  steer_failed: 'queued',
  start_failed: 'failed',
};

const steerStates: Partial<Record<TurnInputState, string>> = {
  steering: 'pending',
  steer_accepted: 'accepted',
  steer_failed: 'failed',
  steer_unhandled: 'unhandled',
};

const runnableStates: readonly TurnInputState[] = [
  'queued',
  'starting',
  'steering',
  'steer_failed',
];

const errorReasons: Partial<Record<string, string>> = {
  first_turn_stop_unconfirmed: 'OUTCOME_UNCONFIRMED',
  startup_interrupted: 'INTERRUPTED',
};

export function projectQueue(snapshot: TurnInputQueueSnapshot, context: QueueContext): RemoteQueue {
  const { capabilities, activeTurnId } = context;
  // Notices of the system to the agent are no messages of the user.
  const items = snapshot.items.filter(({ hiddenFromUserQueue }) => !hiddenFromUserQueue);
  const edited = items.find(({ editing }) => editing);
  return {
    revision: snapshot.queueVersion,
    depth: countRunnable(items),
    maxDepth: maxRemoteQueueDepth,
    paused: snapshot.paused,
    pauseReason: (snapshot.paused && snapshot.pauseReason) || null,
    activeTurnId,
    capabilities,
    items: items
      .filter(({ state }) => itemStates[state])
      .map((item, position) => projectItem(item, position, item === edited, context)),
  };
}

/** Throws `SESSION_BUSY` if so many messages wait that the phone's would only make things worse. */
export function assertQueueHasRoom({ items }: Pick<TurnInputQueueSnapshot, 'items'>): void {
  const depth = countRunnable(items);
  if (depth < maxRemoteQueueDepth) return;
  throw new DesktopSessionSdkError('FAILED_PRECONDITION', 'SESSION_BUSY', 'prompt queue is full', {
    queueDepth: String(depth),
    maxDepth: String(maxRemoteQueueDepth),
  });
}

/** Returns what to tell the other device if a paused queue could not go on. Other errors are returned unchanged. */
export function toResumeError(error: unknown): unknown {
  if (hasErrorCode(error, 'CAPABILITY_UNAVAILABLE')) {
    return new DesktopSessionSdkError(
      'FAILED_PRECONDITION',
      'SESSION_BUSY',
      'first turn outcome is unconfirmed; check the conversation before resuming',
      { blockedBy: 'unconfirmed_first_turn' },
    );
  }
  if (hasErrorCode(error, 'SELECTIVE_MIGRATION_IN_PROGRESS', 'IM_CHAT_OPERATION_BLOCKED')) {
    return new DesktopSessionSdkError(
      'UNAVAILABLE',
      'RUNTIME_NOT_READY',
      'the local runtime cannot resume the queue right now',
    );
  }
  return error;
}

function projectItem(
  item: TurnInputQueueItem,
  position: number,
  hasEditLock: boolean,
  { capabilities, projection }: QueueContext,
): RemoteQueueItem {
  const { errorCode, errorMessage, callerContext } = item;
  const state = itemStates[item.state]!;
  const externalTurnId = callerContext?.externalTurnId;
  const isEditable = EDITABLE_QUEUE_STATES.includes(item.state);
  return {
    inputId: item.id,
    revision: item.version,
    state,
    steer: steerStates[item.state] ?? null,
    queuedReason: (state === 'queued' && errorCode) || null,
    editing: item.editing,
    editOwner: hasEditLock ? 'desktop' : null,
    position,
    reorderable: isEditable,
    summary: summarize(item, projection),
    attachmentCount: item.attachmentCount,
    externalTurnId: typeof externalTurnId === 'string' ? externalTurnId : null,
    error:
      state === 'failed' && errorMessage
        ? {
            message: cleanMessageBody(errorMessage, projection),
            reason: errorReasons[errorCode ?? ''] ?? null,
          }
        : null,
    allowedActions: capabilities.remove && isEditable && !item.editing ? ['remove'] : [],
  };
}

const summaryLength = 200;
const examinedLength = 10 * summaryLength;

function summarize(
  { prompt, userMessageParts = [] }: TurnInputQueueItem,
  projection: ProjectionContext,
): string {
  // Nothing recognises a secret of which a part is missing, so the text is cut again when it is clean.
  const beginning = prompt.slice(0, examinedLength);
  const end = prompt === beginning ? prompt.length : trailingPathRunStart(beginning);
  const blocks = userBlocks(prompt.slice(0, end), attachedFiles(userMessageParts), projection);
  const labels = blocks.map((block) => (block.type === 'text' ? block.text : block.name));
  return cutText(labels.join(' ').trim(), summaryLength);
}

function countRunnable(items: readonly TurnInputQueueItem[]): number {
  return items.filter(({ state }) => runnableStates.includes(state)).length;
}
