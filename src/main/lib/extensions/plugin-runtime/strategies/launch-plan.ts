import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import { hookReceipt } from '../conversions/hook-conversion.ts';
import { compileOpenCodePluginCommand } from '../conversions/opencode-commands.ts';
import type { PluginRuntimeSnapshot } from '../snapshot.ts';

/** Says what has become of one contribution of a plugin on an engine. */
export interface ContributionReceipt {
  contribution: 'skills' | 'commands' | 'agents' | 'hooks' | 'mcp';
  state: 'native' | 'adapted' | 'excluded' | 'unsupported' | 'invalid';
  pluginId: string;
  componentId: string;
  reasonCode?: string;
}

/** What an engine that loads plugins itself is started with. */
export interface HarnessPluginLaunchPlan {
  harness: ModelExecutionHarness;
  /** Changes whenever the engine would receive something else. */
  signature: string;
  adapterVersion: number;
  receipts: ContributionReceipt[];
  snapshot: PluginRuntimeSnapshot;
  /** Set for the in-process engine. */
  dovri?: { localPluginPaths: string[] };
}

const adapterVersion = 1;

export function createHarnessPluginLaunchPlan({
  harness,
  snapshot,
}: {
  harness: ModelExecutionHarness;
  snapshot: PluginRuntimeSnapshot;
}): HarnessPluginLaunchPlan {
  const receipts = listReceipts(harness, snapshot);
  return {
    harness,
    signature: canonicalJsonDigest({
      harness,
      adapterVersion,
      snapshotId: snapshot.snapshotId,
      receipts,
    }),
    adapterVersion,
    receipts,
    snapshot,
    ...(harness === 'dovri-cli' && {
      dovri: { localPluginPaths: snapshot.plugins.map(({ rootPath }) => rootPath) },
    }),
  };
}

function listReceipts(
  harness: ModelExecutionHarness,
  { plugins, skills, agents, hooks, excludedMcp }: PluginRuntimeSnapshot,
): ContributionReceipt[] {
  const converted = harness === 'dovri-cli' ? 'native' : 'adapted';
  return [
    ...skills.map(({ pluginId, skillId }) => ({
      contribution: 'skills' as const,
      state: converted,
      pluginId,
      componentId: skillId,
    })),
    ...plugins.flatMap(({ commands }) =>
      commands.map((command) => ({
        contribution: 'commands' as const,
        pluginId: command.pluginId,
        componentId: command.commandId,
        ...(harness === 'opencode'
          ? compileOpenCodePluginCommand({ command, agents })
          : { state: converted }),
      })),
    ),
    ...agents.map(({ pluginId, agentId }) => ({
      contribution: 'agents' as const,
      state: takesAgents(harness) ? converted : ('unsupported' as const),
      pluginId,
      componentId: agentId,
    })),
    ...hooks.map((hook) => ({
      contribution: 'hooks' as const,
      ...hookReceipt(harness, hook),
      pluginId: hook.pluginId,
      componentId: hook.hookId,
    })),
    ...excludedMcp.map(({ pluginId, source }) => ({
      contribution: 'mcp' as const,
      state: 'excluded' as const,
      pluginId,
      componentId: source,
    })),
  ] as ContributionReceipt[];
}

/** The other engines have no sub-agents that the host could see. */
function takesAgents(harness: ModelExecutionHarness): boolean {
  return harness === 'dovri-cli' || harness === 'vudivadaz';
}
