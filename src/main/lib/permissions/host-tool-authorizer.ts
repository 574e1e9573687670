import type { ToolDenial } from '#shared/chat-session/tool-denial.ts';
import type { AutoReviewRegistry } from './auto-review/review-registry.ts';
import { resolveHostToolDenial } from './guarded-turn.ts';
import type { HookDecision } from './hooks/hook-decision.ts';
import type { ProfileHooks } from './hooks/profile-hooks.ts';
import type { GuardedToolCall, ToolPermissions } from './tool-permissions.ts';

interface Deps {
  permissions: Pick<ToolPermissions, 'decide'>;
  profileHooks: Pick<ProfileHooks, 'run'>;
  reviews?: Pick<AutoReviewRegistry, 'appendAutoReviewMcpToolResult'>;
}

/** A call of a gateway tool. */
export interface HostToolRequest extends Omit<GuardedToolCall, 'directory' | 'blockedPath'> {
  /** Other names under which a policy or a hook matcher may refer to the tool. */
  aliases: readonly string[];
  sessionId: string;
  model?: string;
  /** True if the approval of a running command covers the call. The policy and the hooks still apply. */
  isPreauthorized?: boolean;
  /** Reads an input that a hook has written, which may need an approval where the agent's own did not. */
  readInput?: (input: Record<string, unknown>) => ReadInput | Promise<ReadInput>;
}

export type ReadInput = Pick<GuardedToolCall, 'input' | 'isReadOnly' | 'isRepeatable'>;

type Authorization =
  | { denial: ToolDenial }
  | { input: Record<string, unknown>; additionalContext?: string };

/** Authorises the calls that reach the gateway, whichever engine makes them. */
export class HostToolAuthorizer {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Applies the turn's policy, the hooks and the permissions, in that order. Returns the input to run with. */
  async authorize(request: HostToolRequest): Promise<Authorization> {
    const { turn, toolName, aliases, cwd, signal, model } = request;
    const denial = resolveHostToolDenial(toolName, turn.policy, aliases);
    if (denial) return { denial };
    const hook = await this.#deps.profileHooks.run(
      { ...toInvocation(request), event: 'tool.before' },
      { signal, model, aliases },
    );
    if (hook.denial) return { denial: hook.denial };
    const { updatedInput } = hook;
    const changed =
      updatedInput && ((await request.readInput?.(updatedInput)) ?? { input: updatedInput });
    const judged = { ...request, ...changed };
    const { input } = judged;
    if (request.isPreauthorized) return { input, additionalContext: hook.additionalContext };
    const decision = await this.#deps.permissions.decide({ ...judged, directory: cwd });
    if (decision.behavior === 'deny') return { denial: decision.denial };
    return { input: decision.updatedInput ?? input, additionalContext: hook.additionalContext };
  }

  /** Shows a call's result to the hooks and returns what they want to change. */
  reviewResult(request: HostToolRequest, output: unknown): Promise<HookDecision> {
    const { turn, toolName, toolUseId: toolCallId, signal, model, aliases } = request;
    const invocation = { subChatId: turn.subChatId, turnId: turn.hostTurnId, toolCallId };
    this.#deps.reviews?.appendAutoReviewMcpToolResult({
      invocation,
      signal,
      result: output,
      toolName,
    });
    return this.#deps.profileHooks.run(
      { ...toInvocation(request), event: 'tool.after', output },
      { signal, model, aliases },
    );
  }
}

function toInvocation({ sessionId, cwd, toolName, toolUseId, input }: HostToolRequest) {
  return { sessionId, cwd, toolName, toolUseId, input };
}
