import type { RuntimeAgent, RuntimeCommand } from '../snapshot.ts';
import type { ConversionResult } from './hook-conversion.ts';

/** OpenCode names a model together with its provider. */
const modelReference = /^[\w.-]+\/[\w./:-]+$/;
const inherited = 'inherit';

interface CompileInput {
  command: Pick<RuntimeCommand, 'pluginId' | 'model' | 'agent'>;
  agents: readonly Pick<RuntimeAgent, 'pluginId' | 'publicName' | 'definition'>[];
}

/** Returns whether OpenCode can run a plugin's command with the model and the agent that it names. */
export function compileOpenCodePluginCommand({ command, agents }: CompileInput): ConversionResult {
  if (!isOpenCodeModel(command.model)) return refuse('opencode-command-model-unsupported');
  if (command.agent === undefined) return { state: 'adapted' };
  const [agent, ...others] = agents.filter(
    ({ pluginId, publicName }) => pluginId === command.pluginId && publicName === command.agent,
  );
  if (!agent) return refuse('opencode-command-agent-unresolved');
  if (others.length > 0) return refuse('opencode-command-agent-ambiguous');
  return compileOpenCodePluginAgent(agent).state === 'adapted'
    ? { state: 'adapted' }
    : refuse('opencode-command-agent-unsupported');
}

export function compileOpenCodePluginAgent({
  definition,
}: Pick<RuntimeAgent, 'definition'>): ConversionResult {
  return isOpenCodeModel(definition.model)
    ? { state: 'adapted' }
    : refuse('opencode-agent-model-unsupported');
}

/** Without a model, the command runs on that of the conversation. */
function isOpenCodeModel(model: string | undefined): boolean {
  return model === undefined || model === inherited || modelReference.test(model);
}

function refuse(reasonCode: string): ConversionResult {
  return { state: 'unsupported', reasonCode };
}
