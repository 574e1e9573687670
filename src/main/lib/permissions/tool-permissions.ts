import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import type { PermissionContext, SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { isRecord } from '#shared/json.ts';
import type { ToolDenial } from '#shared/chat-session/tool-denial.ts';
import { createRuntimeInteractionDenial } from './interactions/interaction-settlement.ts';
import type { DefaultRuntimeInteractionCoordinator } from './interactions/interaction-coordinator.ts';
import type { ApprovalRequest, PendingApprovals } from './interactions/pending-approvals.ts';
import {
  projectDenialToDovriSdkResult,
  readInteractionDenial,
} from './interactions/tool-denial.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { type ApprovalFacts, describeApproval, showHidden } from './approval-description.ts';
import type { PermissionModeService } from './permission-mode-service.ts';
import type { SecurityPolicy } from './policy/security-policy.ts';
import type { SessionAutoAllow } from './session-auto-allow.ts';
import { coverageOf, isChange, readToolAction, type ToolAction } from './tool-action.ts';
import { ToolBudget } from './tool-budget.ts';

interface Conversation {
  chatId: string;
  subChatId: string;
}

interface Deps {
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'ask'>;
  approvals: Pick<PendingApprovals, 'registerPendingApproval'>;
  autoAllow: SessionAutoAllow;
  modes: Pick<PermissionModeService, 'getState'>;
  policy: Pick<SecurityPolicy, 'judge'>;
  /** Whether it is one of the application's own tools, and changes nothing. */
  isHarmlessTool: (toolName: string, conversation: Conversation) => Promise<boolean>;
  /** What a tool and its connector are really called; models accept only some letters in names. */
  findConnectorTool: (name: string) => { serverName: string; tool: { name: string } } | undefined;
  language: () => string;
}

/** A tool call that the agent may not make by itself. */
export interface GuardedToolCall {
  turn: Pick<
    RunningTurn,
    'chatId' | 'subChatId' | 'identityScope' | 'mode' | 'signal' | 'stop' | 'onDecision'
  >;
  /** Against which relative paths count. */
  cwd: string;
  /** In which a command would start. */
  directory: string;
  toolName: string;
  input: Record<string, unknown>;
  context: PermissionContext;
  /** What the helper works on that asks; undefined for the agent itself. */
  subAgentTask?: string;
}

/** Something that needs a yes of its own, whatever the agent may do by itself. */
export interface ConfirmationRequest extends Conversation {
  toolName: string;
  input: Record<string, unknown>;
  signal: AbortSignal;
  /** In the language of the interface. */
  surfaceDetails: ApprovalDescription;
}

/** Decides on the guarded calls of all agents: by the organisation's rules, the user's mode, or the user. */
export class ToolPermissions {
  readonly #deps: Deps;
  readonly #budget = new ToolBudget();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Settles when it is decided, or when the turn ends. */
  async decide(call: GuardedToolCall): Promise<SdkPermissionResult> {
    const { turn, context, toolName } = call;
    const signal = AbortSignal.any([turn.signal, context.signal]);
    await waitForChatIdentityScope(turn.identityScope, signal);
    return runWithChatIdentityScope(turn.identityScope, async () => {
      if (toolName === 'AskUserQuestion') return this.#askQuestions(call, signal);
      const denial =
        (await this.#findDenial(call, signal)) ?? (await this.#askToGoOn(call, signal));
      return denial ? projectDenialToDovriSdkResult(denial) : { behavior: 'allow' };
    });
  }

  /** Asks in every mode, and answers why it must not happen, if it must not. */
  async confirm(request: ConfirmationRequest): Promise<ToolDenial | undefined> {
    const { subChatId, toolName, input: toolInput, signal } = request;
    const surfaceDetails = showHidden(request.surfaceDetails);
    const question = { subChatId, toolName, toolInput, surfaceDetails };
    return readInteractionDenial(
      await this.#deps.interactions.ask({ ...question, kind: 'confirmation' }, signal),
    );
  }

  async #askQuestions(call: GuardedToolCall, signal: AbortSignal): Promise<SdkPermissionResult> {
    const { turn, toolName, input, context } = call;
    const { subChatId } = turn;
    const questions = { subChatId, toolName, toolInput: input, toolUseId: context.toolUseID };
    const resolution = await this.#deps.approvals.registerPendingApproval(questions, signal);
    const denial = readInteractionDenial(resolution);
    if (denial) return projectDenialToDovriSdkResult(denial);
    // Only the answers: nobody but the agent asks questions.
    const answers = resolution.updatedInput?.answers;
    if (isRecord(answers)) {
      const toolUseId = idInAnswer(context);
      turn.onDecision?.({ type: 'ask-user-question-result', toolUseId, answers });
    }
    return { behavior: 'allow', updatedInput: { ...input, answers } };
  }

  async #findDenial(call: GuardedToolCall, signal: AbortSignal): Promise<ToolDenial | undefined> {
    const { turn, toolName, input, context } = call;
    const { isHarmlessTool, modes, policy } = this.#deps;
    if (await isHarmlessTool(toolName, turn)) return undefined;
    const taskDirectory = await new FileAccess(call.cwd).resolve('.');
    const { blockedPath } = context;
    const action = await readToolAction({ ...call, cwd: taskDirectory, blockedPath });
    if (turn.mode === 'plan' && isChange(action)) {
      return blocked('The user wants a plan first, so nothing may be run or changed yet.');
    }

    const { mode } = modes.getState();
    const verdict = action.kind === 'command' ? policy.judge(mode, action.command) : undefined;
    if (verdict?.decision === 'forbidden') {
      return blocked(`The organisation does not allow this. ${verdict.justification.en ?? ''}`);
    }
    // Where a rule wants a person to look, one look is not enough for the next time.
    const coverage = verdict ? undefined : coverageOf(action);
    const isFree = mode === 'full_access' || (action.kind === 'command' && action.isReadOnly);
    const isAllowed =
      verdict?.decision === 'allow' ||
      (!verdict && isFree) ||
      this.#isAllowedForTask(turn, coverage);
    const repetitions = this.#budget.countRepetitions(turn, toolName, input);
    if (isAllowed && repetitions === 0) return undefined;

    this.#budget.noteLook(turn);
    const question: ApprovalRequest = {
      subChatId: turn.subChatId,
      toolUseId: context.toolUseID,
      toolName,
      toolInput: input,
      kind: isAllowed ? 'repeated-tool' : 'permission',
      semanticKind: action.kind,
      surfaceDetails: this.#describe(call, action, { taskDirectory, verdict, repetitions }),
    };
    return this.#askForPermission(call, question, isAllowed ? undefined : coverage, signal);
  }

  #isAllowedForTask({ subChatId }: GuardedToolCall['turn'], coverage?: string): boolean {
    const { autoAllow } = this.#deps;
    return coverage !== undefined && autoAllow.isSessionAutoAllowEnabled({ subChatId, coverage });
  }

  #describe(
    { input, subAgentTask }: GuardedToolCall,
    action: ToolAction,
    facts: Pick<ApprovalFacts, 'taskDirectory' | 'verdict' | 'repetitions'>,
  ): ApprovalDescription {
    const shown = { ...facts, action: this.#withRealNames(action), input, subAgentTask };
    return describeApproval(this.#deps.language(), shown);
  }

  #withRealNames(action: ToolAction): ToolAction {
    if (action.kind !== 'tool') return action;
    const found = this.#deps.findConnectorTool(`${action.connector}__${action.name}`);
    return found ? { ...action, connector: found.serverName, name: found.tool.name } : action;
  }

  async #askToGoOn(
    { turn, toolName, input: toolInput }: GuardedToolCall,
    signal: AbortSignal,
  ): Promise<ToolDenial | undefined> {
    if (!this.#budget.isSpent(turn)) return undefined;
    const question = { subChatId: turn.subChatId, kind: 'budget' as const, toolName, toolInput };
    const denial = readInteractionDenial(await this.#deps.interactions.ask(question, signal));
    if (denial) turn.stop({ taskStatus: 'cancelled' });
    return denial;
  }

  async #askForPermission(
    { turn, context }: GuardedToolCall,
    question: ApprovalRequest,
    coverage: string | undefined,
    signal: AbortSignal,
  ): Promise<ToolDenial | undefined> {
    const { approvals, autoAllow } = this.#deps;
    const { subChatId } = question;
    if (coverage === undefined) delete question.surfaceDetails?.taskCoverage;
    // Of calls that wait side by side, one yes for the task settles all that it covers.
    const covered = new AbortController();
    const stopListening = autoAllow.onEnabled((grant) => {
      if (grant.subChatId === subChatId && grant.coverage === coverage) covered.abort();
    });
    try {
      const answerable = AbortSignal.any([signal, covered.signal]);
      const resolution = await approvals.registerPendingApproval(question, answerable);
      if (covered.signal.aborted) return undefined;
      const { approved, message, settlementReason, interrupt } = resolution;
      if (settlementReason === 'resolved' && !interrupt) {
        const toolUseId = idInAnswer(context);
        turn.onDecision?.({ type: 'permission-result', toolUseId, approved, message });
      }
      if (approved && resolution.scope === 'task' && coverage !== undefined) {
        autoAllow.enable({ subChatId, coverage });
      }
      return readInteractionDenial(resolution);
    } finally {
      stopListening();
    }
  }
}

/** What a helper does is told under the call that has started it. */
function idInAnswer({ toolUseID, parentToolUseId }: PermissionContext): string {
  return parentToolUseId === null ? toolUseID : `${parentToolUseId}:${toolUseID}`;
}

function blocked(message: string): ToolDenial {
  return createRuntimeInteractionDenial({ settlementReason: 'policy-blocked', message });
}
