import * as z from 'zod';
import type { InboundSender } from '../plugins/inbound-message.ts';
import type { ChannelStateStore } from '../plugins/channel-plugin.ts';
import { computeBindingKey } from '../sessions/binding-keys.ts';

interface Deps {
  /** Returns what the channel keeps for the current identity, encrypted. It ends with the channel's settings. */
  getState: (channelId: string) => ChannelStateStore;
  /** Returns the id of the bot that is configured now. */
  getRobotId: (channelId: string) => string;
}

const stateKey = 'own-accounts';
const accountsSchema = z.array(z.object({ robotId: z.string(), key: z.string() })).catch([]);

/** Remembers which accounts on the chat platforms the signed-in user has marked as their own. */
export class OwnAccounts {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the keys of the accounts that write to the bot which is configured now. */
  list(channelId: string): string[] {
    const robotId = this.#deps.getRobotId(channelId);
    return this.#read(channelId)
      .filter((account) => account.robotId === robotId)
      .map(({ key }) => key);
  }

  set(channelId: string, key: string, isOwn: boolean): void {
    const robotId = this.#deps.getRobotId(channelId);
    const others = this.#read(channelId).filter(
      (account) => account.robotId !== robotId || account.key !== key,
    );
    const accounts = isOwn ? [...others, { robotId, key }] : others;
    this.#deps.getState(channelId).set(stateKey, accounts);
  }

  #read(channelId: string): z.infer<typeof accountsSchema> {
    return accountsSchema.parse(this.#deps.getState(channelId).get(stateKey));
  }
}

/** Returns the key of a person, by which they are also paired. It is the same in direct conversations and groups. */
export function accountKeyOf({ id, staffId }: Pick<InboundSender, 'id' | 'staffId'>): string {
  return computeBindingKey('direct', id, staffId, '');
}
