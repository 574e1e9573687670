import type { RunProgram } from '#main/lib/system/run-program.ts';
import { type HookOutput, matchesHook } from '#platform/agent-sdk/hooks.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createFailClosedDecision, type HookDecision, mergeHookOutput } from '../hook-decision.ts';
import { projectInput } from '../hook-input.ts';
import { parseOutput } from '../hook-output.ts';
import type { HostInvocation } from '../plan/host-hook-plan.ts';
import { toSdkHookInput } from '../plan/sdk-conversion.ts';
import { readMatcherSubject } from '../profile-hooks.ts';
import { resolveUserHookShell } from './hook-shell.ts';
import type { CommandHook, UserHookEvent, UserHooksConfiguration } from './user-hook-settings.ts';

export interface CommandHookDeps {
  configuration: UserHooksConfiguration;
  environment: NodeJS.ProcessEnv;
  /** Returns further variables for one command. */
  variablesOf?: (hook: CommandHook) => NodeJS.ProcessEnv;
  runProgram: RunProgram;
  /** Tells the model whose hook has failed. */
  origin?: string;
  log: CategoryLogger;
}

const blockingExitCode = 2;

/** Runs the user's matching commands in order until one blocks. A guarding hook that fails blocks too. */
export async function runCommandHooks(
  name: UserHookEvent,
  invocation: HostInvocation,
  deps: CommandHookDeps,
): Promise<HookDecision> {
  const { event, signal } = invocation;
  const hooks = (deps.configuration.hooks[name] ?? [])
    .filter(({ matcher }) => matchesHook(matcher, readMatcherSubject(invocation)))
    .flatMap((group) => group.hooks);
  let decision: HookDecision = {};
  for (const hook of hooks) {
    const current = {
      ...invocation,
      ...(decision.updatedInput && { input: decision.updatedInput }),
    };
    try {
      decision = mergeHookOutput(decision, await runCommand(hook, name, current, deps), event);
    } catch (error) {
      signal.throwIfAborted();
      deps.log.warn('Failed to run a user hook', { event: name, error: errorMessage(error) });
      if (event === 'tool.before' || event === 'turn.preparing') {
        return createFailClosedDecision(
          event,
          `A ${name} hook in ${deps.origin ?? "the user's hooks.json"} failed, so this step was not run.`,
        );
      }
    }
    if (decision.action === 'block' || decision.terminate) break;
  }
  return decision;
}

async function runCommand(
  hook: CommandHook,
  name: UserHookEvent,
  invocation: HostInvocation,
  { environment, variablesOf, runProgram }: CommandHookDeps,
): Promise<HookOutput> {
  const { command, shell, timeout } = hook;
  const env = { ...environment, ...variablesOf?.(hook) };
  const { cwd, signal, model } = invocation;
  const { executable, execArgs } = resolveUserHookShell(shell, env);
  const input = JSON.stringify({
    ...projectInput(name, invocation, model),
    ...(invocation.event === 'session.ended' && { reason: invocation.reason }),
    ...(invocation.event === 'tool.failed' && toSdkHookInput(invocation.event, invocation)),
  });
  const result = await runProgram(executable, execArgs(command), {
    cwd,
    env,
    input,
    signal,
    timeout: timeout * 1000,
  });
  if (result.timedOut) throw new Error('Hook execution timed out');
  if (result.exitCode === blockingExitCode)
    return { decision: 'block', reason: result.stderr.trim() || undefined };
  if (result.exitCode !== 0) throw new Error(`The hook ended with exit code ${result.exitCode}`);
  return parseOutput(result.stdout, name);
}
