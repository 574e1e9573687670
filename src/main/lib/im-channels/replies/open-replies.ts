import * as z from 'zod';
import type { ChannelStateStore } from '../framework/plugins/channel-plugin.ts';
import type { ReplyTarget } from '../framework/plugins/reply-records.ts';

const stateKey = 'open-replies';
/** After this time nobody waits for an answer any more. */
const maxAgeMs = 3 * 24 * 60 * 60_000;

const openRepliesSchema = z
  .record(
    z.string(),
    z.object({
      subChatId: z.string(),
      conversationId: z.string(),
      conversationType: z.enum(['direct', 'group']),
      opaqueRoute: z.record(z.string(), z.unknown()).optional(),
      startedAt: z.number(),
    }),
  )
  .catch({});

type OpenReply = z.infer<typeof openRepliesSchema>[string];

interface OpenTurn {
  lane: string;
  subChatId: string;
  target: ReplyTarget;
}

/**
 * Remembers across restarts which conversations wait for an answer, so that one whose turn was cut off is told. It
 * writes as the current identity.
 */
export class OpenReplies {
  readonly #stateOf: (channelId: string) => ChannelStateStore;
  /** The lanes that could not be removed because the disk was full. The next change stores it. */
  readonly #stale = new Set<string>();

  constructor(stateOf: (channelId: string) => ChannelStateStore) {
    this.#stateOf = stateOf;
  }

  add({ lane, subChatId, target }: OpenTurn): void {
    const { channelId, conversationId, conversationType, opaqueRoute } = target;
    const reply = { subChatId, conversationId, conversationType, opaqueRoute };
    this.#change(channelId, (replies) =>
      lane in replies ? replies : { ...replies, [lane]: { ...reply, startedAt: Date.now() } },
    );
  }

  remove({ lane, target }: Pick<OpenTurn, 'lane' | 'target'>): void {
    try {
      this.#change(target.channelId, (replies) =>
        lane in replies
          ? Object.fromEntries(Object.entries(replies).filter(([key]) => key !== lane))
          : replies,
      );
    } catch (error) {
      this.#stale.add(lane);
      throw error;
    }
  }

  list(channelId: string): OpenTurn[] {
    return Object.entries(this.#read(channelId)).map(([lane, reply]) => {
      const { subChatId, conversationId, conversationType, opaqueRoute } = reply;
      return {
        lane,
        subChatId,
        target: { channelId, conversationId, conversationType, opaqueRoute },
      };
    });
  }

  #read(channelId: string): Record<string, OpenReply> {
    const replies = openRepliesSchema.parse(this.#stateOf(channelId).get(stateKey) ?? {});
    const oldest = Date.now() - maxAgeMs;
    return Object.fromEntries(
      Object.entries(replies).filter(
        ([lane, { startedAt }]) => startedAt > oldest && !this.#stale.has(lane),
      ),
    );
  }

  #change(
    channelId: string,
    change: (replies: Record<string, OpenReply>) => Record<string, OpenReply>,
  ): void {
    const replies = this.#read(channelId);
    const changed = change(replies);
    if (changed === replies) return;
    const state = this.#stateOf(channelId);
    if (Object.keys(changed).length > 0) state.set(stateKey, changed);
    else state.delete(stateKey);
  }
}
