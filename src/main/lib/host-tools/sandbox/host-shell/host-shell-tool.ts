import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import { readInteractionDenial } from '#main/lib/permissions/interactions/tool-denial.ts';
import { readNamedScripts, showWithScripts } from '#main/lib/permissions/named-scripts.ts';
import type { PolicyVerdict } from '#main/lib/permissions/policy/policy-rules.ts';
import type { ShellKind } from '#main/lib/permissions/shell-commands/shell-command.ts';
import { BoundedText } from '#platform/agent-sdk/tools/bounded-text.ts';
import type { ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';
import { TimeLimit } from '#platform/agent-sdk/tools/time-limit.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { type BuiltinTool, defineBuiltinTool } from '../../registry/builtin-tool-registry.ts';
import { everybody } from '../../registry/tool-declaration.ts';
import type { HostToolCall } from '../../registry/host-tool-call.ts';
import { buildShellEnvironment, keepHarmlessVariables } from '../../shell/shell-environment.ts';
import type { LaunchResult } from '../../shell/shell-execution.ts';
import type { AskUser } from '../ask-user.ts';
import { formatVzxNetworkPolicyDenial } from '../network/network-policy.ts';
import { errorResult, textResult } from '../../registry/tool-results.ts';
import { hostShellToolName } from '../sandbox-tools.ts';
import { canReuseVzxHostShellCommandExactly } from './command-analysis.ts';

const timeoutMs = 600_000;

interface Deps {
  /** Returns whether the conversation may leave the sandbox at all. */
  isOffered: (subChatId: string | undefined) => boolean;
  /** Returns whether somebody else than the owner learns what the conversation's commands print. */
  isForOthers: (subChatId: string) => boolean;
  judge: (command: string) => PolicyVerdict | undefined;
  isBlockedDeletion: (command: string) => boolean;
  run: (request: ShellRequest, call: HostToolCall) => Promise<LaunchResult>;
  /** Returns whether a running command can change files of the folder. */
  isChanging: (folder: string) => boolean;
  grants: HostShellGrants;
  shellKind: ShellKind;
  ask: AskUser;
  t: Translator;
}

const inputSchema = z.object({
  command: z.string().min(1),
  justification: z.string().min(1).describe('One short question to the user'),
});

type Input = z.infer<typeof inputSchema>;

/** Holds the exact commands that the user has approved to run on the host for the rest of a conversation. */
export class HostShellGrants {
  readonly #commands = new ConversationMap<Set<string>>();

  add(subChatId: string, cwd: string, command: string): void {
    const known = this.#commands.get(subChatId) ?? new Set();
    this.#commands.set(subChatId, known.add(JSON.stringify([cwd, command])));
  }

  has(subChatId: string, cwd: string, command: string): boolean {
    return this.#commands.get(subChatId)?.has(JSON.stringify([cwd, command])) ?? false;
  }

  readonly clearVzxHostShellGrants = (subChatId: string): void => {
    this.#commands.delete(subChatId);
  };
}

/** Creates the tool that runs a command outside the sandbox. It asks in every permission mode. */
export function createHostShellTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: hostShellToolName,
    title: 'run',
    icon: 'terminal',
    subject: ({ command }) => command,
    audience: everybody,
    needsApproval: true,
    needsSecrets: true,
    description:
      "Runs one bash command outside the sandbox, in the task's folder, after the user has approved it. " +
      "It is the last resort, for programs that need the user's desktop session. Never use it to get around a refusal.",
    input: inputSchema,
    isVisible: ({ executionEnv, subChatId }) => executionEnv === 'vzx' && deps.isOffered(subChatId),
    async run(input, call) {
      const refusal = await findRefusal(input, call, deps);
      return refusal === undefined ? runCommand(input.command, call, deps) : errorResult(refusal);
    },
  });
}

async function findRefusal(
  input: Input,
  call: HostToolCall,
  deps: Deps,
): Promise<string | undefined> {
  const { command, justification } = input;
  const { subChatId, cwd, signal } = call;
  const { grants, t } = deps;
  const verdict = deps.judge(command);
  if (!deps.isOffered(subChatId) || verdict?.decision === 'forbidden') {
    return 'The organisation does not allow this command outside the sandbox.';
  }
  if (deps.isBlockedDeletion(command)) return `Delete files with ${safeDeleteToolName}.`;
  const isReusable =
    verdict?.decision !== 'prompt' && canReuseVzxHostShellCommandExactly(command, deps.shellKind);
  if (isReusable && grants.has(subChatId, cwd, command)) return undefined;
  // Sandboxed commands write them unasked.
  const readScripts = () => readNamedScripts(command, { directory: cwd, taskFolder: cwd });
  const scripts = await readScripts();
  // Another command could notice when the scripts are read, and exchange one right before it runs.
  const canChange = () => Object.keys(scripts).length > 0 && deps.isChanging(cwd);
  if (canChange()) {
    return 'A command in the background could still change what this one runs. Stop it first, or wait for its end.';
  }
  const description = {
    title: t('sandbox.hostShell.title'),
    subject: showWithScripts(command, scripts, t),
    reason: justification,
    warning: t('sandbox.hostShell.warning'),
    taskCoverage: isReusable
      ? t('permissions.commandCoverage', { until: t('permissions.untilQuit') })
      : undefined,
  };
  const resolution = await deps.ask(
    { subChatId, toolName: hostShellToolName, input, description },
    signal,
  );
  // Another command may have changed a script, or have begun, while the question was open.
  const isSame = isDeepStrictEqual(await readScripts(), scripts);
  if (resolution.approved && (!isSame || canChange())) return findRefusal(input, call, deps);
  if (resolution.approved && resolution.scope === 'task' && isReusable)
    grants.add(subChatId, cwd, command);
  return readInteractionDenial(resolution)?.message;
}

async function runCommand(command: string, call: HostToolCall, { run, isForOthers }: Deps) {
  const output = new BoundedText();
  const limit = new TimeLimit(timeoutMs);
  // The variables that sandboxed commands have exported stay behind: they could redirect the approved command.
  const inherited = buildShellEnvironment();
  const env = isForOthers(call.subChatId) ? keepHarmlessVariables(inherited) : inherited;
  const result = await run(
    {
      command,
      cwd: call.cwd,
      env,
      signal: AbortSignal.any([call.signal, limit.signal]),
      suspendTimeLimit: (wait) => limit.suspend(wait),
      onOutput: (text) => output.add(text),
    },
    call,
  ).finally(() => limit.stop());
  const { exitCode, blockedNetworkTargets: blocked = [], userDeniedNetworkTargets } = result;
  const lines = [
    String(output).trimEnd(),
    blocked.length > 0 ? formatVzxNetworkPolicyDenial(blocked, userDeniedNetworkTargets) : '',
    exitCode === 0 ? '' : `Exit code ${exitCode ?? 'unknown: the command was stopped'}`,
  ];
  const text = lines.filter(Boolean).join('\n') || 'Done, without output.';
  return exitCode === 0 ? textResult(text) : errorResult(text);
}
