import { randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import {
  hookEvents,
  toHostInvocation,
  toSdkHookOutput,
} from '#main/lib/permissions/hooks/plan/sdk-conversion.ts';
import { runCommandHooks } from '#main/lib/permissions/hooks/user/command-hooks.ts';
import { readNamedScripts } from '#main/lib/permissions/named-scripts.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { type HookCallback, matchesHook } from '#platform/agent-sdk/hooks.ts';
import type { PluginHook, PluginSet, QueryOptions } from '#platform/agent-sdk/options.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  canUseTool: QueryOptions['canUseTool'];
  getRunningTurn: () => object | undefined;
  policy: Pick<TurnPolicy, 'executionEnvironment'>;
  cwd: string;
  log: CategoryLogger;
}

type OwnedHook = PluginHook & { plugin: string };
interface Approval {
  isAllowed: Promise<boolean>;
  /** The turn in which nobody has decided. That says nothing about the next one. */
  undecidedIn?: object;
}

type SdkHooks = NonNullable<QueryOptions['hooks']>;

const defaultTimeout = 60;
/** An approval may take the user hours. */
const approvalSeconds = 24 * 60 * 60;

/**
 * Runs the hooks of plugins. Plugins are downloaded, so each command needs an approval, in every mode. The user's
 * answer holds for the whole session, unless an update changes the scripts that the command runs.
 */
export class PluginHooks {
  readonly #deps: Deps;
  readonly #approvals = new Map<string, Approval>();
  #hooks: readonly OwnedHook[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Replaces the hooks by those of the plugins that were loaded last. */
  use({ plugins }: PluginSet): void {
    this.#hooks = plugins.flatMap(({ name: plugin, hooks = [] }) =>
      hooks.map((hook) => ({ ...hook, plugin })),
    );
  }

  /** Returns the plugins' hooks followed by the given ones, which thus see the input that a plugin has changed. */
  addTo(hooks: SdkHooks = {}): SdkHooks {
    const added = hookEvents.map(([name]) => {
      const run: HookCallback = (input, toolUseId, { signal }) =>
        this.#run(name, input, toolUseId, signal);
      return [name, [{ hooks: [run], timeout: approvalSeconds }, ...(hooks[name] ?? [])]];
    });
    return { ...hooks, ...Object.fromEntries(added) };
  }

  async #run(
    name: (typeof hookEvents)[number][0],
    input: Parameters<HookCallback>[0],
    toolUseId: string | undefined,
    signal: AbortSignal,
  ): ReturnType<HookCallback> {
    const subject = input.tool_name ?? input.source ?? '';
    const approved: OwnedHook[] = [];
    for (const hook of this.#hooks) {
      if (hook.event !== name || !matchesHook(hook.matcher, subject)) continue;
      if (await this.#isApproved(hook, signal)) approved.push(hook);
    }
    if (approved.length === 0) return {};
    const { cwd, log } = this.#deps;
    const [, event] = hookEvents.find(([known]) => known === name)!;
    const pluginRoots = new Map<object, string | undefined>();
    const group = approved.map(({ command, timeout = defaultTimeout, pluginRoot }) => {
      // The approval shows what this shell would run. Another one can read the same text differently.
      const hook = { type: 'command' as const, shell: 'bash' as const, command, timeout };
      pluginRoots.set(hook, pluginRoot);
      return hook;
    });
    const decision = await runCommandHooks(
      name,
      toHostInvocation(event, input, toolUseId, signal),
      {
        configuration: { hooks: { [name]: [{ hooks: group }] } },
        environment: { ...process.env, DOVRI_PROJECT_DIR: cwd, CLAUDE_PROJECT_DIR: cwd },
        variablesOf(hook) {
          const pluginRoot = pluginRoots.get(hook);
          return { DOVRI_PLUGIN_ROOT: pluginRoot, CLAUDE_PLUGIN_ROOT: pluginRoot };
        },
        runProgram,
        origin: 'a plugin',
        log,
      },
    );
    return toSdkHookOutput(decision);
  }

  async #isApproved(
    { plugin, command, pluginRoot }: OwnedHook,
    signal: AbortSignal,
  ): Promise<boolean> {
    const { canUseTool, getRunningTurn, policy, cwd, log } = this.#deps;
    // Hooks run on this computer, which the user has closed to the agent.
    if (policy.executionEnvironment !== 'local' || !canUseTool) return false;
    // The same command can start another program in the folder of another plugin.
    const scripts = await readNamedScripts(command, {
      directory: cwd,
      taskFolder: cwd,
      pluginRoot,
    });
    const key = canonicalJsonDigest([plugin, command, scripts]);
    const turn = getRunningTurn();
    const known = this.#approvals.get(key);
    if (known && (!known.undecidedIn || known.undecidedIn === turn)) return known.isAllowed;
    const asked = canUseTool(
      'Bash',
      { command },
      {
        signal,
        toolUseID: `plugin-hook-${randomUUID()}`,
        parentToolUseId: null,
        requester: t('permissions.pluginHook', { plugin }),
        pluginRoot,
      },
    ).then((answer) => {
      const kind = answer.behavior === 'deny' && answer.toolDenialKind;
      if (kind === 'interrupted' || kind === 'cancelled') approval.undecidedIn = turn;
      return answer.behavior === 'allow';
    });
    const approval: Approval = { isAllowed: asked };
    this.#approvals.set(key, approval);
    try {
      const isAllowed = await asked;
      if (!isAllowed) log.info('The hook of a plugin was not approved');
      return isAllowed;
    } catch (error) {
      this.#approvals.delete(key);
      throw error;
    }
  }
}
