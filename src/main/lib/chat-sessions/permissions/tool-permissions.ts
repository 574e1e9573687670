import {
  requireChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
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
import { describeApproval, describeConfirmation } from './approval-description.ts';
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
  language: () => string;
}

/** A tool call that the agent may not make by itself. */
export interface GuardedToolCall {
  turn: Pick<RunningTurn, 'chatId' | 'subChatId' | 'identityScope' | 'mode' | 'signal'>;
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
  /** In the language of the interface. What is left out is made from the tool and its arguments. */
  approval?: Partial<ApprovalDescription>;
}

/** Decides on the guarded calls of all agents: by the organisation's rules, the user's mode, or the user. */
export class ToolPermissions {
  readonly #parts: Parts;
  /** What people have allowed for the rest of a task. */
  readonly #taskCoverages = new Set<string>();
  readonly #coverageAdded = new Emitter<string>();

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
      const denial = await this.#findDenial(call, signal);
      return denial ? projectDenialToDovriSdkResult(denial) : { behavior: 'allow' };
    });
  }

  /** Asks in every mode, and answers why it must not happen, if it must not. */
  async confirm(request: ConfirmationRequest): Promise<ToolDenial | undefined> {
    const { subChatId, toolName, input, signal, approval } = request;
    const question = {
      subChatId,
      kind: 'confirmation' as const,
      toolName,
      toolInput: input,
      approval: { ...describeConfirmation(this.#parts.language(), request), ...approval },
    };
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
    const action = await readToolAction({ ...call, blockedPath });
    if (turn.mode === 'plan' && isChange(action)) {
      return blocked('The user wants a plan first, so nothing may be run or changed yet.');
    }

    const { mode } = modes.getState();
    const verdict = action.kind === 'command' ? policy.judge(mode, action.command) : undefined;
    if (verdict?.decision === 'forbidden') {
      return blocked(`The organisation does not allow this. ${verdict.justification.en ?? ''}`);
    }
    if (verdict?.decision === 'allow' || (!verdict && mode === 'full_access')) return undefined;

    // Where a rule wants a person to look, one look is not enough for the next time.
    const coverage = verdict ? undefined : this.#taskCoverageOf(subChatId, action);
    if (coverage !== undefined && this.#taskCoverages.has(coverage)) return undefined;
    const approval = describeApproval(language(), { action, input, subAgentTask, verdict });
    if (coverage === undefined) delete approval.taskCoverage;
    const about = { subChatId, interactionId, toolName, toolInput: input, approval };
    const question = { ...about, kind: 'permission' as const, semanticKind: action.kind };
    return this.#askForPermission(question, coverage, signal);
  }

  async #askForPermission(
    question: InteractionRequest,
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
      if (resolution.approved && resolution.scope === 'task' && coverage !== undefined) {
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
  return {
    kind: 'policy-blocked',
    message: message.trim(),
    reasonCode: 'interaction.policy-blocked',
  };
}
