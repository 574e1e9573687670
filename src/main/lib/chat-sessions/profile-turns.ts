import { disposeAll } from '#shared/async/disposable.ts';
import type { TurnFacts } from '#main/lib/agent-engines/profile-runtime/profile-agent-runtime.ts';
import { getProfileAgentRuntimeHooks } from '#main/lib/agent-engines/profile-runtime/profile-runtime-hooks.ts';
import { type HookCallback, matchesHook } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import type { RunningTurn } from './turns/running-turn.ts';

type Hooks = NonNullable<QueryOptions['hooks']>;

/** Holds the turns that the profile's agent extensions are bound to. */
const boundTurns = new WeakMap<RunningTurn, { facts: TurnFacts; hooks: Hooks[] }>();

/** Binds the profile's agent extensions to the turn. Returns the function that releases them. */
export function bindProfileExtensions(
  turn: RunningTurn,
  executionEnv: string,
  { turnPrepareHooks, hookFactories } = getProfileAgentRuntimeHooks(),
): () => void {
  const { chatId, subChatId, hostTurnId: streamId, signal: abortSignal } = turn;
  // A turn that the agent started by itself answers no message.
  const [userMessageId = streamId] = turn.inputIds;
  const facts = { chatId, subChatId, streamId, userMessageId, abortSignal, executionEnv };
  const releases = turnPrepareHooks.map((prepare) => prepare(facts));
  if (releases.length > 0)
    boundTurns.set(turn, { facts, hooks: hookFactories.map((create) => create(facts)) });
  return () => disposeAll(releases);
}

export async function resolveProfileDirectories(turn: RunningTurn): Promise<string[]> {
  const facts = boundTurns.get(turn)?.facts;
  return (
    (facts && (await getProfileAgentRuntimeHooks().resolveAdditionalDirectories?.(facts))) ?? []
  );
}

/** Returns hooks that pass each event to those of the running turn, because an agent's hooks outlive its turns. */
export function createProfileExtensionHooks(getRunningTurn: () => RunningTurn | undefined): Hooks {
  const delegate: HookCallback = async (input, ...rest) => {
    const turn = getRunningTurn();
    const [hook] = ((turn && boundTurns.get(turn))?.hooks ?? [])
      .flatMap((ofTurn) => ofTurn[input.hook_event_name] ?? [])
      .filter(({ matcher }) => matchesHook(matcher, input.tool_name ?? input.source ?? ''))
      .flatMap((entry) => entry.hooks);
    return (await hook?.(input, ...rest)) ?? {};
  };
  return { PreToolUse: [{ hooks: [delegate] }], SessionStart: [{ hooks: [delegate] }] };
}
