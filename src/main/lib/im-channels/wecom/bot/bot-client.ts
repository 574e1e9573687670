import type { WSClient, WsFrame, WsFrameHeaders } from '@wecom/aibot-node-sdk';
import { CodedError, errorMessage } from '#shared/errors.ts';

/** What the channel uses of the client library for WeCom's bots. */
export type WecomBotClient = Pick<
  WSClient,
  'reply' | 'replyStream' | 'replyWelcome' | 'sendMediaMessage' | 'uploadMedia'
>;

export type { WsFrame, WsFrameHeaders };

const rateLimitCodes: ReadonlySet<number> = new Set([45_009, 45_033, 846_607]);

/** The answer by which WeCom refuses a message. */
export class WecomRefusal extends CodedError {
  readonly errcode: number;

  constructor(errcode: number, errmsg: string | undefined) {
    super('WECOM_MESSAGE_REFUSED', {
      message: errmsg || `WeCom answered with the code ${errcode}`,
    });
    this.errcode = errcode;
  }

  /** Whether the message may be sent again later. */
  get isRateLimit(): boolean {
    return rateLimitCodes.has(this.errcode);
  }
}

/** The client library rejects with WeCom's answer if it is a refusal, and with an error if there was no answer. */
export function toBotError(reason: unknown): Error {
  if (reason instanceof Error) return reason;
  const { errcode, errmsg } = (reason ?? {}) as Partial<WsFrame>;
  return errcode ? new WecomRefusal(errcode, errmsg) : new Error(errorMessage(reason));
}
