import {
  MANUAL_COMPACTION_PROFILES,
  type ManualCompactionProfile,
} from '#main/lib/agent-engines/events/manual-compaction.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';

/** Tells whether a turn asks for a compaction. Throws if it does and the engine has no manual compaction. */
export function resolveManualCompactionTurn(
  turn: Pick<TurnInputParams, 'controlAction' | 'userMessageMetadata'> & {
    harness: ModelExecutionHarness;
  },
): { isManualCompactRequest: boolean; profile?: ManualCompactionProfile } {
  const command = turn.controlAction ?? turn.userMessageMetadata?.hiddenControlCommand;
  if (command !== 'compact') return { isManualCompactRequest: false };
  const profile = MANUAL_COMPACTION_PROFILES[turn.harness];
  if (!profile) throw new Error(`Manual compaction is not supported by Harness ${turn.harness}`);
  return { isManualCompactRequest: true, profile };
}
