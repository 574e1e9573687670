import { TokenBucket } from '#shared/async/token-bucket.ts';
import { accountKeyOf } from '../pairing/own-accounts.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';

const messagesPerHour = 100;
const rate = { capacity: messagesPerHour, refillPerSecond: messagesPerHour / 3600 };

interface Guest {
  allowance: TokenBucket;
  /** Whether the guest knows that the agent no longer answers. */
  isTold: boolean;
}

/**
 * Bounds how many messages of each guest the agent answers. The owner pays for the answers, and two agents that write to
 * each other never end.
 */
export class GuestLimit {
  readonly #guests = new Map<string, Guest>();

  /** Counts a message. Returns "refused" for the first one that is too many, and then "ignored". */
  count({ channelId, sender }: InboundMessage): 'accepted' | 'refused' | 'ignored' {
    const key = JSON.stringify([channelId, accountKeyOf(sender)]);
    const now = performance.now();
    const guest = this.#guests.get(key) ?? { allowance: new TokenBucket(rate, now), isTold: false };
    this.#guests.set(key, guest);
    const isAccepted = guest.allowance.tryTake(now);
    const wasTold = guest.isTold;
    guest.isTold = !isAccepted;
    if (isAccepted) return 'accepted';
    return wasTold ? 'ignored' : 'refused';
  }
}
