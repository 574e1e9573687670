import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
} from '#shared/cli-connectors/command-line-tool.ts';
import type { CommandLineToolOwner, ToolMention } from './tool-owner.ts';

const log = createCategoryLogger('CliConnectors');

const patienceMs = 1000;

/** Each owner is loaded when the tools are listed. The ids of its tools begin with its name here and ":". */
const owners: Record<string, () => Promise<{ commandLineTools: CommandLineToolOwner }>> = {
  wecom: () => import('./wecom/tools.ts'),
  lark: () => import('./lark/tools.ts'),
  felto: () => import('./felto/tools.ts'),
  kpw: () => import('./kpw/tools.ts'),
  connectors: () => import('./market/tools.ts'),
  packages: () => import('./packages/tools.ts'),
};

export function listCommandLineTools(): Promise<CommandLineTool[]> {
  return collect((owner) => owner.list({ patienceMs }));
}

export function listToolMentions(): Promise<ToolMention[]> {
  return collect((owner) => owner.listMentions());
}

/** A command-line tool that the agents of applications can use too. */
export interface HostCliConnector {
  readonly hostServerName: string;
  readonly displayName: string;
  readonly executionModes: readonly ['cli'];
  /** "independent-cli" for a tool that the user has added. */
  readonly strategyId: 'managed-cli' | 'independent-cli';
  readonly commands: readonly string[];
}

/** Returns the tools that the current identity can use now, as applications learn of them. */
export function readHostCliCatalog(): Promise<HostCliConnector[]> {
  return collect(async (owner, name) => {
    const strategyId = name === 'packages' ? 'independent-cli' : 'managed-cli';
    return (await owner.listMentions())
      .filter(({ commands }) => commands.length > 0)
      .map(({ id, name: displayName, commands }) => ({
        hostServerName: id,
        displayName,
        executionModes: ['cli'],
        strategyId,
        commands,
      }));
  });
}

/** Joins the lists of all owners. One that fails is left out. */
async function collect<Item>(
  list: (owner: CommandLineToolOwner, name: string) => Promise<Item[]> | Item[],
): Promise<Item[]> {
  const lists = Object.entries(owners).map(async ([name, load]) => {
    try {
      return await list((await load()).commandLineTools, name);
    } catch (error) {
      log.warn('Failed to list command-line tools', { owner: name, error });
      return [];
    }
  });
  return (await Promise.all(lists)).flat();
}

export async function runCommandLineToolAction(
  toolId: string,
  action: CommandLineToolAction,
): Promise<void> {
  const load = owners[toolId.slice(0, toolId.indexOf(':'))];
  if (!load) throw new Error(`No command-line tool has the id ${toolId}`);
  await (await load()).commandLineTools.run(toolId, action);
}
