import { createHash } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { creditsCardPaths, type DailyCheckIn } from '#shared/promotion/credits-card.ts';
import { json, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { MarketingOptions } from './marketing.ts';
import type { Marketing } from './marketing-file.ts';

type Configuration = NonNullable<Marketing['creditsCard']>;

const dayMs = 24 * 60 * 60_000;

/** The days on which each user has checked in, as numbers since the epoch in UTC. */
const checkInsSchema = z.record(z.string(), z.array(z.int()));

/** Serves the card about earned credits: the daily check-in and the user's invitation code. Nobody has been invited. */
export class CreditsCard {
  readonly #configuration: Configuration;
  readonly #options: MarketingOptions;
  readonly #days: StateFile<z.infer<typeof checkInsSchema>>;

  constructor(configuration: Configuration, options: MarketingOptions) {
    this.#configuration = configuration;
    this.#options = options;
    this.#days = new StateFile({
      file: path.join(options.folder, 'check-ins.json'),
      schema: checkInsSchema,
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const { accounts } = this.#options;
    const { rewards, code, checkIn } = creditsCardPaths;
    return [
      accounts.route('GET', rewards, () => json({ data: { rewards: { total: 0 } } })),
      accounts.route('GET', code, ({ identity }) =>
        json({
          data: {
            code: createHash('sha256').update(identity.userId).digest('hex').slice(0, 8),
          },
        }),
      ),
      accounts.route('GET', checkIn, ({ identity }) =>
        json({ data: this.#describe(this.#days.read()[identity.userId] ?? []) }),
      ),
      accounts.route('POST', checkIn, ({ identity: { userId } }) => {
        const today = Math.floor(Date.now() / dayMs);
        if (!this.#configuration.checkInCredits) return json({ data: this.#describe([]) });
        const all = this.#days.update((days) => ({
          ...days,
          [userId]: [...new Set([...(days[userId] ?? []), today])],
        }));
        return json({ data: this.#describe(all[userId] ?? []) });
      }),
    ];
  }

  #describe(days: readonly number[]): DailyCheckIn {
    const { checkInCredits: rewardCredits } = this.#configuration;
    if (!rewardCredits) return { status: 'DISABLED' };
    const today = Math.floor(Date.now() / dayMs);
    const isClaimed = days.includes(today);
    let firstOfStreak = isClaimed ? today : today - 1;
    const last = firstOfStreak;
    while (days.includes(firstOfStreak)) firstOfStreak--;
    return {
      status: isClaimed ? 'CLAIMED' : 'AVAILABLE',
      rewardCredits,
      currentStreakDays: last - firstOfStreak,
      totalClaimDays: days.length,
      totalRewardCredits: days.length * rewardCredits,
      nextClaimAt: (isClaimed ? today + 1 : today) * dayMs,
    };
  }
}
