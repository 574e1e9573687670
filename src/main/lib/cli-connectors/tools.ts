import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
} from '#shared/cli-connectors/command-line-tool.ts';

const log = createCategoryLogger('CliConnectors');

export interface ListOptions {
  /** A tool that has not said by then which account it uses is "checking". `commandLineToolsChanged` fires later. */
  patienceMs?: number;
}

const patienceMs = 1000;

/** A tool that the current identity has, or could have. */
export interface ToolMention {
  /** Under this name messages mention the tool, such as "lark". */
  id: string;
  name: string;
  description?: string;
  /** What agents can type now. Empty if the tool is not installed or switched off. */
  commands: readonly string[];
  /** Returns the names of the skills that explain the tool. */
  listSkillNames: () => Promise<string[]>;
}

/** Manages command-line tools of one kind. Each call runs in the identity scope of its caller. */
export interface CommandLineToolOwner {
  list: (options?: ListOptions) => Promise<CommandLineTool[]> | CommandLineTool[];
  /** Answers from memory or with a few file system calls. */
  listMentions: () => Promise<ToolMention[]> | ToolMention[];
  /** Throws an error with a text for the user. A sign-in ends the call when it waits for the user. */
  run: (toolId: string, action: CommandLineToolAction) => Promise<void>;
}

/** Each owner is loaded when the tools are listed. The ids of its tools begin with its name here and ":". */
const owners: Record<string, () => Promise<{ commandLineTools: CommandLineToolOwner }>> = {
  wecom: () => import('./wecom/tools.ts'),
  lark: () => import('./lark/tools.ts'),
  felto: () => import('./felto/tools.ts'),
  kpw: () => import('./kpw/tools.ts'),
  connectors: () => import('./market/tools.ts'),
  packages: () => import('./packages/tools.ts'),
};

/** Fires when a tool of any owner may read differently. */
export const commandLineToolsChanged = new Emitter();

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
