import type { AcpUpdate } from '../../events/acp-status-updates.ts';
import type { EngineModelEndpoint } from '../../events/engine-session.ts';
import type { UpdateReader } from '../engine-profiles.ts';

const contentUpdates = new Set<unknown>(['agent_message_chunk', 'agent_thought_chunk']);

/**
 * Drops the summaries with which OpenCode replaces a long conversation. It reports them like answers, but only after
 * the proxy has seen them pass: the next message is the summary.
 */
export class OpenCodeUpdateReader implements UpdateReader {
  readonly errorText = undefined;
  readonly #countSummaries: () => number;
  #dropped: number;
  #messageId: unknown;
  #isSummary = false;

  constructor({ getAnswerNotes }: Pick<EngineModelEndpoint, 'getAnswerNotes'>) {
    this.#countSummaries = () => getAnswerNotes?.().summaries ?? 0;
    this.#dropped = this.#countSummaries();
  }

  read(update: AcpUpdate): AcpUpdate | undefined {
    if (!contentUpdates.has(update.sessionUpdate)) return update;
    if (update.messageId !== this.#messageId) {
      this.#messageId = update.messageId;
      this.#isSummary = this.#countSummaries() > this.#dropped;
      if (this.#isSummary) this.#dropped += 1;
    }
    return this.#isSummary ? undefined : update;
  }
}
