import {
  SteeringCommands,
  type SteeringOutcome,
} from '#main/lib/agent-engines/main-session/steering-commands.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import { splitUserMessage } from './turn-input.ts';

/**
 * Holds the messages that the user sends into a running turn. The engine protocol has no way to deliver them,
 * so they travel with the next tool result, or as a further prompt when the engine has finished.
 */
export class SteeringInbox {
  readonly #commands = new SteeringCommands();
  readonly #waiting: (SdkUserMessage & { uuid: string })[] = [];
  #isClosed = false;

  add(message: SdkUserMessage, outcome: SteeringOutcome): boolean {
    const { uuid } = message;
    if (this.#isClosed || !uuid) return false;
    this.#commands.add(uuid, outcome);
    this.#waiting.push({ ...message, uuid });
    return true;
  }

  /** Returns the next message that the engine may read. From then on it belongs to the conversation's history. */
  async take(): Promise<(SdkUserMessage & { uuid: string }) | undefined> {
    for (let next = this.#waiting.shift(); next; next = this.#waiting.shift()) {
      if (await this.#commands.claim(next.uuid)) return next;
    }
    return undefined;
  }

  /** Takes the next message unless it has images, which only a prompt can carry. */
  async takeText(): Promise<{ uuid: string; text: string } | undefined> {
    const [next] = this.#waiting;
    const content = next && splitUserMessage(next);
    if (!next || !content || content.images.length > 0) return undefined;
    this.#waiting.shift();
    return (await this.#commands.claim(next.uuid))
      ? { uuid: next.uuid, text: content.text }
      : undefined;
  }

  markDelivered(uuid: string): void {
    this.#commands.report({ type: 'command_lifecycle', command_uuid: uuid, state: 'started' });
    this.#commands.report({ type: 'command_lifecycle', command_uuid: uuid, state: 'completed' });
  }

  close(isInterrupted: boolean): void {
    this.#isClosed = true;
    this.#commands.settle(isInterrupted ? 'steer_cancelled' : 'turn_ended_unhandled');
  }
}
