import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityResult,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { connectorsPage, defineCapability } from '#main/lib/capabilities/define-capability.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
} from '#shared/cli-connectors/command-line-tool.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CommandLineToolOwner } from '../tool-owner.ts';

interface Deps {
  /** The last part of the key. */
  id: 'kpw' | 'lark' | 'wecom';
  tool: CommandLineToolOwner;
  log: CategoryLogger;
}

/** Lets agents see, switch, sign in and sign out the command-line tool of a service. */
export class ToolCapability implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const { id } = this.#deps;
    const title = `connector.builtin.${id}` as const;
    context.register(
      defineCapability({
        pattern: `nuvikwork.settings.connector.builtin.${id}`,
        title,
        description: `${title}.text`,
        owner: 'connectors',
        domain: 'settings',
        navigation: connectorsPage,
        actions: {
          query: async () => succeed(undefined, describeTool(await this.#read())),
          open: () => succeed('Connector settings opened.'),
          enable: async () => {
            const { actions } = await this.#read();
            return this.#run(actions.includes('install') ? 'install' : 'enable');
          },
          disable: () => this.#run('disable'),
          connect: () => this.#run('sign-in'),
          disconnect: () => this.#run('sign-out'),
        },
        describeChange: async ({ action }) => {
          const tool = await this.#read();
          if (action === 'disable') assertPossible(tool, 'disable');
          if (action === 'disconnect') assertPossible(tool, 'sign-out');
          return { name: tool.name };
        },
        examples: { query: '查询此连接器的状态', disable: '停用此连接器' },
      }),
    );
  }

  async #read(): Promise<CommandLineTool> {
    const [tool] = await this.#deps.tool.list();
    if (!tool) throw new Error('The organization does not allow this connector.');
    return tool;
  }

  async #run(action: CommandLineToolAction): Promise<CapabilityResult> {
    const { tool, log, id } = this.#deps;
    const before = await this.#read();
    assertPossible(before, action);
    return reportChange(log, { done: `${id}: ${action}`, fields: {} }, async () => {
      await tool.run(before.id, action);
      const after = await this.#read();
      return succeed(explainStatus(after), describeTool(after));
    });
  }
}

function assertPossible({ name, actions }: CommandLineTool, action: CommandLineToolAction): void {
  if (actions.includes(action)) return;
  const possible = actions.join(', ') || 'nothing';
  throw new Error(`${name} cannot do this now: ${action}. Possible: ${possible}.`);
}

/** A picture would only cost tokens. */
function describeTool({ signIn, ...tool }: CommandLineTool): object {
  return { ...tool, ...(signIn?.url && { signInUrl: signIn.url }) };
}

function explainStatus({ name, status, signIn }: CommandLineTool): string {
  if (status === 'signed-out')
    return `${name} is on. The user has to sign in: "connect" begins it.`;
  if (status !== 'signing-in') return `${name}: ${status}`;
  return signIn?.url
    ? `Ask the user to open ${signIn.url} and to confirm there. Then query the status.`
    : `Ask the user to scan the QR code on the Connectors page. Then query the status.`;
}
