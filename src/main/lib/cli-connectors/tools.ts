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

/** Manages command-line tools of one kind. Each call runs in the identity scope of its caller. */
export interface CommandLineToolOwner {
  list: (options?: ListOptions) => Promise<CommandLineTool[]> | CommandLineTool[];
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

export async function listCommandLineTools(): Promise<CommandLineTool[]> {
  const lists = Object.entries(owners).map(async ([owner, load]) => {
    try {
      return await (await load()).commandLineTools.list({ patienceMs });
    } catch (error) {
      log.warn('Failed to list command-line tools', { owner, error });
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
