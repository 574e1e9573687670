import {
  requireChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import type { PermissionContext, SdkPermissionResult } from '#platform/agent-sdk/options.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type {
  InteractionCoordinator,
  InteractionRequest,
} from '../interactions/interaction-coordinator.ts';
import { readQuestions } from '../interactions/questions.ts';
import {
  createInteractionDenial,
  projectDenialToDovriSdkResult,
  type ToolDenial,
} from '../interactions/tool-denial.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { describeApproval, showHidden } from './approval-description.ts';
import type { PermissionModeService } from './permission-mode-service.ts';
import type { SecurityPolicy } from './policy/security-policy.ts';
import { coverageOf, isChange, readToolAction, type ToolAction } from './tool-action.ts';

interface Conversation {
  chatId: string;
  subChatId: string;
}

interface Parts {
  interactions: Pick<InteractionCoordinator, 'ask'>;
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
  approval: ApprovalDescription;
}

/** So many calls may follow each other in a turn without anybody being asked. */
const maxUnaskedCalls = 200;

/** Decides on the guarded calls of all agents: by the organisation's rules, the user's mode, or the user. */
export class ToolPermissions {
  readonly #parts: Parts;
  /** What people have allowed for the rest of a task. */
  readonly #taskCoverages = new Set<string>();
  readonly #coverageAdded = new Emitter<string>();
  /** Of each turn, since somebody has last looked at what it does. */
  readonly #unaskedCalls = new WeakMap<GuardedToolCall['turn'], number>();

  constructor(parts: Parts) {
    this.#parts = parts;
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
    const about = { subChatId, toolName, toolInput, approval: showHidden(request.approval) };
    const question = { ...about, kind: 'confirmation' as const };
    return createInteractionDenial(await this.#parts.interactions.ask(question, signal));
  }

  async #askQuestions(call: GuardedToolCall, signal: AbortSignal): Promise<SdkPermissionResult> {
    const { turn, toolName, input, context } = call;
    const interactionId = context.toolUseID;
    const resolution = await this.#parts.interactions.ask(
      {
        subChatId: turn.subChatId,
        interactionId,
        kind: 'question',
        toolName,
        toolInput: input,
        questions: readQuestions(interactionId, input),
      },
      signal,
    );
    const denial = createInteractionDenial(resolution);
    if (denial) return projectDenialToDovriSdkResult(denial);
    // Only the answers: nobody but the agent asks questions.
    const answers = resolution.updatedInput?.answers;
    return { behavior: 'allow', updatedInput: { ...input, answers } };
  }

  async #findDenial(call: GuardedToolCall, signal: AbortSignal): Promise<ToolDenial | undefined> {
    const { turn, toolName, input, context, subAgentTask } = call;
    const { isHarmlessTool, modes, policy, language } = this.#parts;
    if (await isHarmlessTool(toolName, turn)) return undefined;
    const { blockedPath, toolUseID: interactionId } = context;
    const { subChatId } = turn;
    const taskDirectory = await new FileAccess(call.cwd).resolve('.');
    const action = await readToolAction({ ...call, cwd: taskDirectory, blockedPath });
    if (turn.mode === 'plan' && isChange(action)) {
      return blocked('The user wants a plan first, so nothing may be run or changed yet.');
    }

    const { mode } = modes.getState();
    const verdict = action.kind === 'command' ? policy.judge(mode, action.command) : undefined;
    if (verdict?.decision === 'forbidden') {
      return blocked(`The organisation does not allow this. ${verdict.justification.en ?? ''}`);
    }
    const isFree = mode === 'full_access' || (action.kind === 'command' && action.onlyLooks);
    if (verdict?.decision === 'allow' || (!verdict && isFree)) return undefined;

    // Where a rule wants a person to look, one look is not enough for the next time.
    const coverage = verdict ? undefined : this.#taskCoverageOf(subChatId, action);
    if (coverage !== undefined && this.#taskCoverages.has(coverage)) return undefined;
    const facts = {
      action: this.#withRealNames(action),
      input,
      taskDirectory,
      subAgentTask,
      verdict,
    };
    const approval = describeApproval(language(), facts);
    if (coverage === undefined) delete approval.taskCoverage;
    const about = { subChatId, interactionId, toolName, toolInput: input, approval };
    const question = { ...about, kind: 'permission' as const, semanticKind: action.kind };
    this.#unaskedCalls.set(turn, 0);
    return this.#askForPermission(turn, question, coverage, signal);
  }

  #withRealNames(action: ToolAction): ToolAction {
    if (action.kind !== 'tool') return action;
    const found = this.#parts.findConnectorTool(`${action.connector}__${action.name}`);
    return found ? { ...action, connector: found.serverName, name: found.tool.name } : action;
  }

  /** An agent that goes in circles must not do so for ever, whatever it is allowed. */
  async #askToGoOn(
    { turn, toolName, input: toolInput }: GuardedToolCall,
    signal: AbortSignal,
  ): Promise<ToolDenial | undefined> {
    const count = (this.#unaskedCalls.get(turn) ?? 0) + 1;
    this.#unaskedCalls.set(turn, count % maxUnaskedCalls);
    if (count < maxUnaskedCalls) return undefined;
    const question = { subChatId: turn.subChatId, kind: 'budget' as const, toolName, toolInput };
    const denial = createInteractionDenial(await this.#parts.interactions.ask(question, signal));
    if (denial) turn.stop({ taskStatus: 'cancelled' });
    return denial;
  }

  async #askForPermission(
    turn: GuardedToolCall['turn'],
    question: InteractionRequest & { interactionId: string },
    coverage: string | undefined,
    signal: AbortSignal,
  ): Promise<ToolDenial | undefined> {
    // Of calls that wait side by side, one yes for the task settles all that it covers.
    const covered = new AbortController();
    const stopListening = this.#coverageAdded.on((added) => {
      if (added === coverage) covered.abort();
    });
    try {
      const answerable = AbortSignal.any([signal, covered.signal]);
      const resolution = await this.#parts.interactions.ask(question, answerable);
      if (covered.signal.aborted) return undefined;
      const { approved, message, settlementReason } = resolution;
      if (settlementReason === 'resolved') {
        turn.onDecision?.({ toolUseId: question.interactionId, approved, message });
      }
      if (approved && resolution.scope === 'task' && coverage !== undefined) {
        this.#taskCoverages.add(coverage);
        this.#coverageAdded.emit(coverage);
      }
      return createInteractionDenial(resolution);
    } finally {
      stopListening();
    }
  }

  /** It ends with the sign-in under which it was given. */
  #taskCoverageOf(subChatId: string, action: ToolAction): string | undefined {
    const coverage = coverageOf(action);
    if (coverage === undefined) return undefined;
    return JSON.stringify([requireChatIdentityScope().activationId, subChatId, coverage]);
  }
}

function blocked(message: string): ToolDenial {
  return { reasonCode: 'interaction.policy-blocked', message: message.trim() };
}
