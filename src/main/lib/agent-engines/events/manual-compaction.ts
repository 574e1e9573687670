import { ENGINE_CAPABILITY_IDS, type EngineCapability } from './engine-session.ts';

export interface ManualCompactionProfile {
  command: string;
  strategyId: string;
}

const slashCommand = { command: '/compact', strategyId: 'slash-command' };

/** Lists the engines on which a compaction at the user's request has been verified. */
export const MANUAL_COMPACTION_PROFILES: Partial<Record<string, ManualCompactionProfile>> = {
  'dovri-cli': slashCommand,
  opencode: slashCommand,
  codex: slashCommand,
  vudivadaz: slashCommand,
};

export function resolveEngineManualCompactionCapability(harness: string): EngineCapability {
  const common = { id: ENGINE_CAPABILITY_IDS.manualCompaction, source: 'adapter-static' } as const;
  const profile = MANUAL_COMPACTION_PROFILES[harness];
  if (!profile) {
    const reason = 'Manual compaction is not enabled for this Harness profile.';
    return { ...common, support: 'unsupported', reason };
  }
  const metadata = { invocation: 'slash-command', ...profile, commandSource: 'verified-profile' };
  return { ...common, support: 'native', metadata };
}
