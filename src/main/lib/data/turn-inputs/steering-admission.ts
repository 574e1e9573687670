import type { TurnInputSource } from '#shared/turn-inputs.ts';

/** What decides whether a message may join the turn that is running. */
export interface SteeringFacts {
  featureEnabled: boolean;
  source: TurnInputSource;
  deliveryPolicy: string;
  /** "default" leaves it to the conversation, which lets its messages wait. */
  intent: 'default' | 'steer';
  blockedByPause: boolean;
  /** The turn still takes messages, and does the same kind of work. */
  runtimeReady: boolean;
  /** Where the message came from that the running turn answers. */
  currentSource?: TurnInputSource;
  remoteControlAttached?: boolean;
  /** The conversation is one of a messaging channel. */
  hasChannelBinding?: boolean;
  /** Whoever answers a question of the agent wants to see what comes of that first. */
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
  | 'channel_binding'
  | 'interaction_pending'
  | 'control_command_idle_only';

const steeringSources: readonly TurnInputSource[] = ['desktop', 'nkapp'];
const remoteSources: readonly (TurnInputSource | undefined)[] = [
  'im',
  'remote-control',
  'mobile-remote',
];

/** Why the message has to wait in the queue; undefined when it may join the running turn. */
export function getTurnInputSteeringBlockReason(
  facts: SteeringFacts,
): SteeringBlockReason | undefined {
  const isQueueOnly =
    !steeringSources.includes(facts.source) || facts.deliveryPolicy !== 'session-default';
  const isRemote = facts.remoteControlAttached || remoteSources.includes(facts.currentSource);
  const reasons: [SteeringBlockReason, boolean | undefined][] = [
    ['feature_disabled', !facts.featureEnabled],
    ['source_queue_only', isQueueOnly],
    ['default_queue_mode', facts.intent === 'default'],
    ['queue_paused', facts.blockedByPause],
    ['assistant_not_ready', !facts.runtimeReady],
    ['cross_channel_turn', isRemote],
    ['channel_binding', facts.hasChannelBinding],
    ['interaction_pending', facts.hasPendingInteraction],
    ['control_command_idle_only', facts.hiddenControlCommand],
  ];
  return reasons.find(([, applies]) => applies)?.[0];
}
