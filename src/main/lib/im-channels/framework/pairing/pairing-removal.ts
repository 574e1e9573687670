import { t } from '#main/lib/desktop/language.ts';
import { shortId } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
  PairingRemovalAnswer,
} from '../plugins/channel-plugin.ts';
import type { PairingManager } from './pairing-manager.ts';
import type { PairingRepository, PairingRow } from './pairing-repository.ts';

/** Marks an account as the user's own, or no longer, which also ends what the agent does for it. */
export type SetOwnAccount = (
  ...change: Parameters<PairingManager['setOwnAccount']>
) => Promise<void>;

interface Deps {
  channels: {
    getPlugin: (channelId: string) => ChannelPluginDefinition | null;
    getConfig: (channelId: string) => ChannelConfig | undefined;
  };
  pairings: Pick<PairingRepository, 'find' | 'remove'>;
  setOwnAccount: SetOwnAccount;
  /** Ends what the agent does for people who may no longer write to it. */
  endTurns: () => Promise<void>;
  log: CategoryLogger;
}

/** Ends pairings, on platforms that keep them too only with the platform's consent. */
export class PairingRemoval {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the text to show if the pairing has to stay. Removing a pairing that is gone succeeds. */
  async unpair(pairingId: string): Promise<{ success: boolean; error?: string }> {
    const { pairings, log } = this.#deps;
    const pairing = pairings.find(pairingId);
    if (!pairing) return { success: true };
    const { channelId, bindingKey } = pairing;
    const answer = await this.#askPlugin(pairing);
    const fields = { channelId, bindingKey: shortId(bindingKey), ...withoutTexts(answer) };
    if (answer.action === 'blockRemoval') {
      log.warn('Pairing removal refused', fields);
      return { success: false, error: answer.error };
    }
    pairings.remove(pairingId);
    try {
      await this.#deps.setOwnAccount(channelId, bindingKey, false);
    } finally {
      await this.#endTurns(channelId);
    }
    log.info('Pairing removed', fields);
    return { success: true };
  }

  async #endTurns(channelId: string): Promise<void> {
    try {
      await this.#deps.endTurns();
    } catch (error) {
      const reason = errorMessage(error);
      this.#deps.log.error('Failed to end the turns of a removed pairing', { channelId, reason });
    }
  }

  async #askPlugin({ senderStaffId, ...pairing }: PairingRow): Promise<PairingRemovalAnswer> {
    const { channels } = this.#deps;
    const record = { ...pairing, senderStaffId: senderStaffId ?? undefined };
    try {
      const config = channels.getConfig(pairing.channelId) ?? {};
      const answer = await channels
        .getPlugin(pairing.channelId)
        ?.beforeRemovePairing?.({ record, config });
      return answer ?? { action: 'removeLocal' };
    } catch (error) {
      // The platform may still hold the pairing, so the user has to be able to try again.
      const reason = errorMessage(error);
      return { action: 'blockRemoval', error: t('channels.admission.unpairFailed'), reason };
    }
  }
}

function withoutTexts({ action: _action, ...answer }: PairingRemovalAnswer) {
  const { error: _error, ...fields } = { error: undefined, ...answer };
  return fields;
}
