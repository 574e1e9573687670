import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';

export interface SteeringFacts {
  featureEnabled: boolean;
  source: TurnInputSource;
  deliveryPolicy: string;
  /** "default" asks for a turn of its own. */
  intent: 'default' | 'steer';
  blockedByPause: boolean;
  /** The running turn can take input. */
  runtimeReady: boolean;
  /** Where the running turn came from. */
  currentSource: TurnInputSource;
  remoteControlAttached: boolean;
  hasChannelBinding: boolean;
  hasPendingInteraction: boolean;
  hiddenControlCommand: boolean;
}

const steerableSources: readonly TurnInputSource[] = ['desktop', 'nkapp'];

/** Why a message may not join the running turn and waits for its own; undefined when it may. */
export function getTurnInputSteeringBlockReason(facts: SteeringFacts): string | undefined {
  const isQueueOnly =
    !steerableSources.includes(facts.source) || facts.deliveryPolicy !== 'session-default';
  const isCrossChannel =
    !steerableSources.includes(facts.currentSource) || facts.remoteControlAttached;
  const reasons = {
    feature_disabled: !facts.featureEnabled,
    source_queue_only: isQueueOnly,
    default_queue_mode: facts.intent === 'default',
    queue_paused: facts.blockedByPause,
    assistant_not_ready: !facts.runtimeReady,
    cross_channel_turn: isCrossChannel,
    channel_binding: facts.hasChannelBinding,
    interaction_pending: facts.hasPendingInteraction,
    control_command_idle_only: facts.hiddenControlCommand,
  };
  return Object.entries(reasons).find(([, applies]) => applies)?.[0];
}

/** What the running turn was started with. */
export interface RuntimeOffer {
  pluginFolderNames: readonly string[];
  skillNames: readonly string[];
  mcpServerNames: readonly string[];
}

export interface RuntimeCapability {
  kind: 'plugin' | 'skill' | 'mcp-server';
  name: string;
}

/** The first thing that the message mentions and the running turn does not have. */
export function findMissingSteerRuntimeCapability(
  text: string,
  offer: RuntimeOffer,
): RuntimeCapability | undefined {
  const offered = {
    plugin: offer.pluginFolderNames,
    skill: offer.skillNames,
    'mcp-server': offer.mcpServerNames,
  };
  const mentioned = findMentionTokens(text).flatMap(({ kind, body }): RuntimeCapability[] => {
    if (kind === 'skill') return [{ kind, name: parseSkillMentionReference(body).runtimeName }];
    // After the last colon stands the market that the plugin came from.
    if (kind === 'plugin') return [{ kind, name: body.replace(/:[^:]*$/, '') }];
    return kind === 'mcp-server' ? [{ kind, name: body }] : [];
  });
  return mentioned.find(({ kind, name }) => !offered[kind].includes(name));
}
