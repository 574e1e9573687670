import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { FeishuAnswer, FeishuApi } from './feishu-api.ts';

interface TypingState {
  messageId: string;
  /** Absent if the reaction could not be added. */
  reactionId?: string;
}

/** Marks the message that the agent works on with a "typing" reaction. */
export class TypingReactions {
  readonly #api: FeishuApi;
  readonly #states = new Map<string, TypingState>();
  /** Keeps the removal of a reaction behind its addition. */
  readonly #steps = new KeyedMutex();

  constructor(api: FeishuApi) {
    this.#api = api;
  }

  addTypingReaction(queueKey: string, messageId: string): Promise<void> {
    return this.#steps.run(queueKey, async () => {
      await this.#remove(queueKey);
      const reactionId = await this.#add(messageId);
      this.#states.set(queueKey, { messageId, reactionId });
    });
  }

  removeTypingReaction({ queueKey }: { queueKey: string }): Promise<void> {
    return this.#steps.run(queueKey, () => this.#remove(queueKey));
  }

  async #add(messageId: string): Promise<string | undefined> {
    try {
      const response = await this.#api.call(reactionsPath(messageId), {
        method: 'POST',
        body: { reaction_type: { emoji_type: 'Typing' } },
      });
      const answer = (await response.json()) as FeishuAnswer<{ reaction_id?: string }>;
      if (answer.code !== 0) this.#api.log.debug('Failed to add reaction', { code: answer.code });
      return answer.data?.reaction_id;
    } catch (error) {
      this.#api.log.debug('Failed to add reaction', error);
      return undefined;
    }
  }

  async #remove(queueKey: string): Promise<void> {
    const state = this.#states.get(queueKey);
    if (!state) return;
    this.#states.delete(queueKey);
    const { messageId, reactionId } = state;
    const { log } = this.#api;
    if (!reactionId) {
      log.debug('No reaction to remove (add failed earlier)');
      return;
    }
    try {
      const response = await this.#api.call(`${reactionsPath(messageId)}/${reactionId}`, {
        method: 'DELETE',
      });
      const { code } = (await response.json()) as FeishuAnswer;
      if (code !== 0) log.debug('Failed to remove reaction', { code });
    } catch (error) {
      log.debug('Failed to remove reaction', error);
    }
  }
}

function reactionsPath(messageId: string): string {
  return `/im/v1/messages/${encodeURIComponent(messageId)}/reactions`;
}
