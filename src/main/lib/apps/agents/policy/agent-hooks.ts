import { RE2JS } from 're2js';
import * as z from 'zod';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { hookEvents } from '#main/lib/permissions/hooks/plan/sdk-conversion.ts';
import type { HookFactoryOutput } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { HookInput, HookOutput } from '#platform/agent-sdk/hooks.ts';
import { AGENT_HOOKS_PERMISSION } from '#shared/apps/permissions.ts';
import type { AppAgentHook } from '#shared/apps/tool-catalog.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { ApplicationPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AppHostService } from '../../host/app-host-service.ts';

const log = createCategoryLogger('AppAgents');
const turnSucceededTimeoutMs = 10_000;

/** An application is asked at an event of a turn of its agent, if it has declared a hook for it. */
export interface AgentHookDeps {
  /** Returns the hooks of the application's agent. It is empty without the permission to have any. */
  readonly listHooks: (appId: string) => readonly AppAgentHook[];
  /** Returns what the hook has returned, or undefined if the application cannot be reached. */
  readonly invokeHook: (
    appId: string,
    hook: AppAgentHook,
    input: AgentHookInput,
    signal: AbortSignal,
  ) => Promise<unknown>;
}

/** What an application learns of an event. */
export interface AgentHookInput {
  readonly event: string;
  /** The application's own name for the conversation. */
  readonly sessionId: string;
  readonly reason?: string;
  readonly toolName?: string;
  readonly toolInput?: unknown;
  readonly toolOutput?: unknown;
  readonly error?: string;
}

/** What an application may answer. A changed input goes through the same approvals as any other. */
const answerSchema = z
  .strictObject({
    /** The reason why the step must not go ahead. */
    block: z.string().min(1).optional(),
    input: z.record(z.string(), z.unknown()).optional(),
    /** A text for the agent. */
    context: z.string().optional(),
  })
  .nullable();

/** Lets applications take part in the turns of their own agents. */
export function registerAgentHooks(
  { sessionHooks, scopes }: TurnExtensions,
  deps: AgentHookDeps,
): Dispose {
  const disposals = [
    sessionHooks.register(({ policy: { application } }) =>
      application?.agent ? createSdkHooks(application, deps) : {},
    ),
    scopes.register((turn) => async () => {
      const { application } = turn.policy;
      if (!application?.agent || turn.finalStatus !== 'completed') return;
      await announceSuccess(application, turn.signal, deps);
    }),
  ];
  return () => disposeAll(disposals);
}

/** Reaches the hooks that the code of installed applications has. */
export function createInstalledAgentHooks(
  host: Pick<AppHostService, 'findInstalled' | 'findComponent' | 'invokeInstalled'>,
): AgentHookDeps {
  return {
    listHooks(appId) {
      const permissions = host.findInstalled(appId)?.manifest.permissions ?? [];
      if (!permissions.includes(AGENT_HOOKS_PERMISSION)) return [];
      return host.findComponent(appId)?.description.agentHooks ?? [];
    },
    async invokeHook(appId, { owner, event }, input, signal) {
      if (!host.findInstalled(appId)) return undefined;
      const payload = { name: event, input };
      return host.invokeInstalled(appId, owner, 'runtime.agentHook.invoke', payload, { signal });
    },
  };
}

function createSdkHooks(application: ApplicationPolicy, deps: AgentHookDeps): HookFactoryOutput {
  return Object.fromEntries(
    hookEvents.map(([event]) => [
      event,
      [{ hooks: [(input, _id, { signal }) => runHooks(application, input, signal, deps)] }],
    ]),
  ) satisfies HookFactoryOutput;
}

/** Runs the application's hooks for the event in order, until one blocks it. Throws if one of them fails. */
async function runHooks(
  { appId, sessionId }: ApplicationPolicy,
  given: HookInput,
  signal: AbortSignal,
  deps: AgentHookDeps,
): Promise<HookOutput> {
  const { hook_event_name: event, tool_name: toolName, tool_response: toolOutput, error } = given;
  // An application can make its agent go on once, but not for ever.
  if (given.stop_hook_active) return {};
  const contexts: string[] = [];
  let updatedInput: Record<string, unknown> | undefined;
  for (const [index, hook] of deps.listHooks(appId).entries()) {
    if (hook.event !== event || !matches(hook.matcher, toolName ?? given.source ?? '')) continue;
    const toolInput = updatedInput ?? given.tool_input;
    const input = { event, sessionId, toolName, toolInput, toolOutput, error };
    try {
      const answer = answerSchema.parse(await callHook(appId, hook, input, signal, deps));
      if (answer?.block !== undefined) return { decision: 'block', reason: answer.block };
      updatedInput = answer?.input ?? updatedInput;
      if (answer?.context) contexts.push(neutralizeHostTags(answer.context));
    } catch (failure) {
      const facts = { appId, sessionId, event, index, error: errorMessage(failure) };
      log.error('NKAPP Agent SDK hook failed', facts);
      throw failure;
    }
  }
  const additionalContext = contexts.join('\n') || undefined;
  return { hookSpecificOutput: { updatedInput, additionalContext } };
}

/** The application has chosen the pattern, so it is matched by an engine that never takes long. */
function matches(matcher: unknown, subject: string): boolean {
  if (typeof matcher !== 'string' || matcher === '' || matcher === '*') return true;
  return RE2JS.compile(matcher).matches(subject);
}

/** Tells the application that its agent has answered. A failure is logged and does not affect the turn. */
async function announceSuccess(
  { appId, sessionId }: ApplicationPolicy,
  turnSignal: AbortSignal,
  deps: AgentHookDeps,
): Promise<void> {
  const signal = AbortSignal.any([turnSignal, AbortSignal.timeout(turnSucceededTimeoutMs)]);
  const input = { event: 'TurnSucceeded', sessionId, reason: 'success' };
  for (const [index, hook] of deps.listHooks(appId).entries()) {
    if (hook.event !== input.event) continue;
    try {
      await callHook(appId, hook, input, signal, deps);
    } catch (error) {
      const facts = { appId, sessionId, index, error: errorMessage(error) };
      log.warn('NKAPP TurnSucceeded hook failed', facts);
      if (signal.aborted) return;
    }
  }
}

async function callHook(
  ...[appId, hook, input, signal, { invokeHook }]: [
    ...Parameters<AgentHookDeps['invokeHook']>,
    AgentHookDeps,
  ]
): Promise<unknown> {
  const answer = await invokeHook(appId, hook, Object.freeze(input), signal);
  if (answer !== undefined) return answer;
  throw new Error('NKAPP Agent Hook binding is unavailable');
}
