import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { changeIfConfirmed } from '#main/lib/capabilities/confirmed-change.ts';
import { connectorsPage, defineCapability } from '#main/lib/capabilities/define-capability.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
} from '#shared/cli-connectors/command-line-tool.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CommandLineToolOwner } from '../tools.ts';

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
    const ask = async (
      request: CapabilityRequest,
      action: 'disable' | 'disconnect',
      toolAction: CommandLineToolAction,
    ): Promise<CapabilityResult> => {
      const tool = await this.#read();
      const refusal = refuseImpossible(tool, toolAction);
      if (refusal) return refusal;
      const { name } = tool;
      const question = { action, subject: 'connector', name } as const;
      return changeIfConfirmed(context.confirmations, request, question, () =>
        this.#run(toolAction),
      );
    };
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
          disable: (request) => ask(request, 'disable', 'disable'),
          connect: () => this.#run('sign-in'),
          disconnect: (request) => ask(request, 'disconnect', 'sign-out'),
        },
        unaskedActions: ['disable', 'disconnect'],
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
    const refusal = refuseImpossible(before, action);
    if (refusal) return refusal;
    return reportChange(log, { done: `${id}: ${action}`, fields: {} }, async () => {
      await tool.run(before.id, action);
      const after = await this.#read();
      return succeed(explainStatus(after), describeTool(after));
    });
  }
}

function refuseImpossible(
  { name, actions }: CommandLineTool,
  action: CommandLineToolAction,
): CapabilityResult | undefined {
  if (actions.includes(action)) return undefined;
  const possible = actions.join(', ') || 'nothing';
  return fail(`${name} cannot do this now: ${action}. Possible: ${possible}.`);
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
