import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { toTrimmedText } from '#shared/json.ts';
import { createChannelInboundEnvelope } from '../../framework/plugins/inbound-envelope.ts';
import type { PairingManager } from '../../framework/pairing/pairing-manager.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import { computeBindingKey } from '../../framework/sessions/binding-keys.ts';
import { resolveBindingKey } from '../conversations.ts';
import type { GatewayDelivery } from '../gateway/frames.ts';
import type { GatewayCommands } from '../gateway/gateway-commands.ts';
import type { TeamsFileSender } from '../replies/file-sender.ts';
import type { TeamsPermissionCards } from '../replies/permission-cards.ts';
import { activitySchema, type TeamsActivity } from './activity.ts';
import { TeamsGroupHistory } from './group-history.ts';
import { handleGatewayInvoke } from './invokes.ts';
import { readTeamsMessage } from './message-reader.ts';
import type { RecentTeamsMessages } from './quotes.ts';

export type TeamsPairings = Pick<
  PairingManager,
  'getRobotId' | 'isPairedForMessage' | 'addPairing'
>;

interface Deps {
  context: ChannelRuntimeContext;
  client: GatewayCommands;
  cards: TeamsPermissionCards;
  files: TeamsFileSender;
  recent: RecentTeamsMessages;
  pairings: () => TeamsPairings;
  gatewayOrigin: string;
  getSessionToken: () => string;
}

/** Receives what the gateway forwards, and hands what concerns the agent to the framework. */
export class TeamsIngress {
  readonly history: TeamsGroupHistory;
  readonly #deps: Deps;
  /** Keeps the messages of a conversation in their order. */
  readonly #order = new KeyedMutex();

  constructor(deps: Deps) {
    const { context } = deps;
    this.#deps = deps;
    this.history = new TeamsGroupHistory({
      getRobotId: () => toTrimmedText(context.config.appId) || undefined,
      isPaired: (message) => this.#isPaired(message),
      assertCurrent: () => context.run(() => {}),
      log: context.log,
    });
  }

  /** Throws if the gateway should deliver again. */
  async handle({ type, activity: raw }: GatewayDelivery): Promise<void> {
    const { context, cards, files, client } = this.#deps;
    const { data: activity, error } = activitySchema.safeParse(raw);
    if (!activity) {
      context.log.warn('Ignored a malformed Teams activity', { error: error.message });
      return;
    }
    if (type === 'history') {
      this.history.handleGatewayHistory(activity);
    } else if (type === 'invoke') {
      await handleGatewayInvoke(activity, context.log, {
        cards,
        files,
        client,
        handleCardPress: (press) => context.handleCardPress(press),
      });
    } else {
      await this.#order.run(activity.conversation.id, () => this.#receive(activity));
    }
  }

  async #receive(activity: TeamsActivity): Promise<void> {
    const { context } = this.#deps;
    const message = await readTeamsMessage(activity, this.#deps);
    await context.whenActive(async () => {
      this.#admitTeam(message);
      await context.receive(createChannelInboundEnvelope(message));
      const { pairingRequestId } = activity;
      if (pairingRequestId && this.#isPaired(message)) await this.#approve(pairingRequestId);
    });
  }

  /** Pairs a group or a team by itself, if the user has decided so for all of them. */
  #admitTeam(message: InboundMessage): void {
    const { context, pairings } = this.#deps;
    const { conversationType: type, conversationId, conversationName, sender } = message;
    if (context.config.autoApproveGroupAdmission !== true || type !== 'group') return;
    if (this.#isPaired(message)) return;
    const key =
      resolveBindingKey(message)?.bindingKey ??
      computeBindingKey(type, sender.id, sender.staffId, conversationId);
    const name = conversationName || sender.name;
    const manager = pairings();
    manager.addPairing('msteams', manager.getRobotId('msteams'), key, type, name, undefined);
  }

  #isPaired(message: InboundMessage): boolean {
    const manager = this.#deps.pairings();
    return manager.isPairedForMessage('msteams', manager.getRobotId('msteams'), message).paired;
  }

  /** The gateway asks again with the next message if this fails. */
  async #approve(requestId: string): Promise<void> {
    const { client, context } = this.#deps;
    try {
      await client.approvePairing(requestId);
    } catch (error) {
      context.log.warn('Failed to approve a Teams pairing at the gateway', { error });
    }
  }
}
