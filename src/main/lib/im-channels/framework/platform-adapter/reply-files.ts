import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelSendResult, SendReplyParams } from './send-reply.ts';

interface ReplyFile {
  path: string;
  name: string;
}

/** Sends the files of a reply. A repeated reply sends only those that have not arrived. */
export class ReplyFiles {
  readonly #sent = new Set<string>();

  /**
   * `messageId` is that of the reply's text, if it has one. `send` returns "pending" for a file that waits for consent.
   */
  async send(
    media: NonNullable<SendReplyParams['media']>,
    messageId: string | undefined,
    send: (file: ReplyFile) => Promise<'sent' | 'pending'>,
    log: CategoryLogger,
  ): Promise<ChannelSendResult> {
    const errors = new Map<number, string>();
    let isPending = false;
    for (const [place, { path: file, fileName }] of media.entries()) {
      if (this.#sent.has(file)) continue;
      const name = fileName ?? path.basename(file);
      try {
        isPending = (await send({ path: file, name })) === 'pending' || isPending;
        this.#sent.add(file);
      } catch (error) {
        log.warn('Failed to send a file to a conversation', { error: errorMessage(error) });
        errors.set(place, `${name}: ${errorMessage(error)}`);
      }
    }
    const result = { ok: true, messageId };
    if (errors.size === 0)
      return isPending ? { ...result, status: 'pending_user_consent' } : result;
    const error = [...errors.values()].join('; ');
    const hasArrived = messageId !== undefined || errors.size < media.length;
    return hasArrived
      ? { ...result, status: 'partial_sent', error, failedMedia: [...errors.keys()] }
      : { ok: false, error };
  }
}
