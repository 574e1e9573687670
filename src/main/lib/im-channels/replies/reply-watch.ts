import { randomUUID } from 'node:crypto';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { ConversationType } from '#shared/im-channels/channels.ts';
import { describeToolStep } from '../framework/platform-adapter/convert-presentation.ts';
import { LatestUpdate } from './latest-update.ts';
import type {
  MediaPresentationItem,
  ReplyContext,
  ReplyTarget,
  ToolProgressStep,
} from '../framework/plugins/reply-records.ts';

export type ReplyMode = 'progressive' | 'final-only';

/** Where the answers of a conversation go, and who asked. */
export interface WatchInput {
  subChatId: string;
  channelId: string;
  conversationId: string;
  conversationType?: ConversationType;
  replyContext?: ReplyContext;
  deliveryPurpose?: 'proactive';
  /** The platform's ids of the person who asked. Only this person may answer the turn's questions. */
  askerIds?: readonly string[];
}

const maxShownSteps = 30;

/** One answer on its way to a conversation of a chat platform. */
export class ReplyWatch {
  readonly subChatId: string;
  readonly target: ReplyTarget;
  readonly deliveryPurpose: 'proactive' | undefined;
  readonly askerIds: readonly string[];
  readonly replyMode: ReplyMode;
  readonly startedAt: number;
  /** Names the growing message on the platform. It is the turn's id once the turn has started. */
  lane: string = randomUUID();
  /** The turn that writes the answer, once it has started. It knows how it ended. */
  turn: Pick<RunningTurn, 'finalStatus' | 'readAnswer'> | undefined;
  /** Whether `textAcc` has the answer from its beginning. */
  isWhole = true;
  /** Whether live updates are sent. It is checked again before each use. */
  streaming = false;
  /** The part of the answer that no earlier message has brought. */
  textAcc = '';
  lastStreamSendTime = 0;
  streamTimer: NodeJS.Timeout | undefined;
  /** Sends the current state of the growing message. */
  readonly liveText: LatestUpdate;
  /** Sends the current list of tools, on platforms that have a card for it. */
  readonly toolCard: LatestUpdate;
  /** Orders the live updates. */
  sequence = 0;
  pendingMedia: MediaPresentationItem[] = [];
  /** The paths of the files that the agent has sent itself. */
  readonly sentFiles = new Set<string>();
  /** Resolves when the messages about tools that were queued so far are out. */
  toolProgressQueue: Promise<void> = Promise.resolve();
  steps: ToolProgressStep[] = [];
  /** Whether a part of the answer has gone out as a message of its own. */
  hasNarrated = false;
  /** Whether the answer is shown while it grows. */
  hasGrown = false;
  /** Counts the messages in which the answer has grown before the current one. */
  grownCount = 0;
  /** The time of the latest message about a tool. */
  lastProgressTime = 0;
  /** Counts the messages that have gone out before the answer. */
  messageCount = 0;
  /** Resolves when the conversation's previous answer is out. */
  previous: Promise<void> = Promise.resolve();
  /** Resolves when this answer is out, or will never be. */
  readonly settled: Promise<void>;
  settle: () => void = () => {};
  /** Whether the last message is being sent, or the watch was disposed. */
  completing = false;
  disposed = false;
  /** Whether the user knows that a part of the answer has not arrived. */
  isLossReported = false;
  #segmentId: string | undefined;

  constructor(
    input: WatchInput,
    replyMode: ReplyMode,
    send: Record<'liveText' | 'toolCard', (watch: ReplyWatch) => Promise<void>>,
  ) {
    const { channelId, conversationId, conversationType = 'direct' } = input;
    this.subChatId = input.subChatId;
    this.target = { channelId, conversationId, conversationType, opaqueRoute: input.replyContext };
    this.deliveryPurpose = input.deliveryPurpose;
    this.askerIds = input.askerIds ?? [];
    this.replyMode = replyMode;
    this.startedAt = Date.now();
    this.liveText = new LatestUpdate(() => send.liveText(this));
    this.toolCard = new LatestUpdate(() => send.toolCard(this));
    this.settled = new Promise((resolve) => (this.settle = resolve));
  }

  get channelId(): string {
    return this.target.channelId;
  }

  /** Names the message in which the answer grows and ends. */
  get answerId(): string {
    return this.grownCount === 0 ? this.lane : `${this.lane}:part-${this.grownCount}`;
  }

  appendText(segmentId: string, text: string): void {
    if (this.#segmentId !== segmentId && this.textAcc !== '') this.textAcc += '\n\n';
    this.#segmentId = segmentId;
    this.textAcc += text;
  }

  /** Adds the step, or replaces the one of the same call. */
  updateStep(step: ToolProgressStep): void {
    const index = this.steps.findIndex(({ toolCallId }) => toolCallId === step.toolCallId);
    if (index === -1) this.steps = [...this.steps, step].slice(-maxShownSteps);
    else this.steps[index] = step;
  }

  endStep(toolCallId: string, state: 'completed' | 'failed'): boolean {
    const step = this.steps.find((entry) => entry.toolCallId === toolCallId);
    if (step) step.state = state;
    return step !== undefined;
  }

  /**
   * Returns the answer so far, and below it the tool that runs, if the platform shows tools in the text. Like the
   * complete answer it has no space around it: an answer that goes on in a new message continues what was shown.
   */
  describe(showsTools: boolean): string {
    const running = showsTools && this.steps.findLast(({ state }) => state === 'running');
    return [this.textAcc.trim(), running ? describeToolStep(running) : '']
      .filter(Boolean)
      .join('\n\n');
  }

  cancelStreamTimer(): void {
    clearTimeout(this.streamTimer);
    this.streamTimer = undefined;
  }

  dispose(): void {
    this.disposed = true;
    this.completing = true;
    this.cancelStreamTimer();
    this.pendingMedia = [];
    this.settle();
  }
}
