import type { TurnInputSource } from '#shared/turn-inputs.ts';

/** The facts that decide whether a message may be steered into the running turn. */
export interface SteeringFacts {
  featureEnabled: boolean;
  source: TurnInputSource;
  deliveryPolicy: string;
  /** "default" follows the conversation's setting, which is to queue. */
  intent: 'default' | 'steer';
  blockedByPause: boolean;
  /** True when the turn still accepts messages and runs in the same mode. */
  runtimeReady: boolean;
  /** The source of the running turn. */
  currentSource?: TurnInputSource;
  /** True when somebody else has asked for the running turn, whose rights the message would get. */
  hasOtherRequester?: boolean;
  remoteControlAttached?: boolean;
  /** True when the conversation is bound to a chat platform. */
  hasChannelBinding?: boolean;
  /** True while the turn waits for an answer or an approval. */
  hasPendingInteraction: boolean;
  hiddenControlCommand?: boolean;
}

type SteeringBlockReason =
  | 'feature_disabled'
  | 'source_queue_only'
  | 'default_queue_mode'
  | 'queue_paused'
  | 'assistant_not_ready'
  | 'cross_channel_turn'
  | 'other_requester'
  | 'channel_binding'
  | 'interaction_pending'
  | 'control_command_idle_only';

/** The delivery policy of inputs that are of no use once the running turn has ended. */
export const runningTurnPolicy = 'running-turn';

const steerablePolicies: readonly string[] = ['session-default', runningTurnPolicy];
const steeringSources: readonly TurnInputSource[] = ['desktop', 'nkapp'];
const remoteSources: readonly (TurnInputSource | undefined)[] = [
  'im',
  'remote-control',
  'mobile-remote',
];

/** Returns why the message must wait in the queue, or undefined if it may be steered. */
export function getTurnInputSteeringBlockReason(
  facts: SteeringFacts,
): SteeringBlockReason | undefined {
  const isQueueOnly =
    !steeringSources.includes(facts.source) || !steerablePolicies.includes(facts.deliveryPolicy);
  const isRemote = facts.remoteControlAttached || remoteSources.includes(facts.currentSource);
  const reasons: [SteeringBlockReason, boolean | undefined][] = [
    ['feature_disabled', !facts.featureEnabled],
    ['source_queue_only', isQueueOnly],
    ['default_queue_mode', facts.intent === 'default'],
    ['queue_paused', facts.blockedByPause],
    ['assistant_not_ready', !facts.runtimeReady],
    ['cross_channel_turn', isRemote],
    ['other_requester', facts.hasOtherRequester],
    ['channel_binding', facts.hasChannelBinding],
    ['interaction_pending', facts.hasPendingInteraction],
    ['control_command_idle_only', facts.hiddenControlCommand],
  ];
  return reasons.find(([, applies]) => applies)?.[0];
}
