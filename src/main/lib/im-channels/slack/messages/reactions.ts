import type { WebClient } from '@slack/web-api';
import type { CategoryLogger } from '#shared/logger.ts';
import { collectSlackErrorDetails, slackErrorCode } from './error-details.ts';

export const SLACK_EMOJI_IN_PROGRESS = 'eyes';
export const SLACK_EMOJI_SUCCESS = 'white_check_mark';
export const SLACK_EMOJI_FAILED = 'x';
export const SLACK_EMOJI_CANCELLED = 'no_entry_sign';

const changes = {
  add: { method: 'reactions.add', harmlessCode: 'already_reacted' },
  remove: { method: 'reactions.remove', harmlessCode: 'no_reaction' },
} as const;

/** Adds or removes a reaction. A failure is only logged. */
export async function changeReaction(
  change: keyof typeof changes,
  reaction: { channel: string; timestamp: string; name: string },
  { client, logger }: { client: Pick<WebClient, 'reactions'>; logger: CategoryLogger },
): Promise<void> {
  const { method, harmlessCode } = changes[change];
  try {
    await client.reactions[change](reaction);
  } catch (error) {
    if (slackErrorCode(error) === harmlessCode) return;
    const { name } = reaction;
    logger.warn(`Slack ${method} failed`, { name, details: collectSlackErrorDetails(error) });
  }
}

export interface MarkedMessage {
  channel: string;
  ts: string;
  /** The reactions that the next change removes. */
  marks: string[];
  /** Resolves when the latest change is done. */
  changed: Promise<void>;
}

type ChangeReaction = (channel: string, ts: string, name: string) => Promise<void>;

interface Outcome {
  /** The reaction to show. Without one, the mark is only removed. */
  outcome?: string;
  /** The message that was answered, if it is known. */
  answeredTs?: string;
  /** Whether a turn has answered it. Turns take the messages of a conversation in their order. */
  isTurn?: boolean;
  /** Whether the answer arrived. Otherwise it may be sent again, and the reaction changes with it. */
  isDelivered?: boolean;
}

/** Marks the message that the agent works on, and later how that ended. */
export class RequestReactions {
  readonly #sender: { addReaction: ChangeReaction; removeReaction: ChangeReaction };
  readonly #marked: Map<string, MarkedMessage>;

  /** `marked` holds the marked messages by conversation. */
  constructor(
    sender: { addReaction: ChangeReaction; removeReaction: ChangeReaction },
    marked: Map<string, MarkedMessage>,
  ) {
    this.#sender = sender;
    this.#marked = marked;
  }

  /** Does nothing while the agent works on another message of the conversation. */
  begin(conversationId: string, channel: string, ts: string): void {
    const isBusy = this.#marked.get(conversationId)?.marks.length === 1;
    if (isBusy) return;
    const changed = this.#sender.addReaction(channel, ts, SLACK_EMOJI_IN_PROGRESS);
    this.#marked.set(conversationId, { channel, ts, marks: [SLACK_EMOJI_IN_PROGRESS], changed });
  }

  /**
   * Does nothing if another message than the marked one was answered, for example a command. A turn that has answered
   * a later message shows that the marked one gets no answer, for example because its sender was not allowed yet.
   */
  async end(
    conversationId: string,
    { outcome, answeredTs, isTurn = false, isDelivered = true }: Outcome = {},
  ): Promise<void> {
    const message = this.#marked.get(conversationId);
    if (!message) return;
    const isOther = answeredTs !== undefined && answeredTs !== message.ts;
    if (isOther && !(isTurn && answeredTs > message.ts)) return;
    const { channel, ts, marks, changed } = message;
    if (isDelivered) this.#marked.delete(conversationId);
    else if (outcome) message.marks = [...marks, outcome];
    message.changed = changed.then(async () => {
      for (const mark of marks) await this.#sender.removeReaction(channel, ts, mark);
      if (outcome) await this.#sender.addReaction(channel, ts, outcome);
    });
    await message.changed;
  }
}
