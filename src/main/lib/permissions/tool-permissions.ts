import { existsSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { ApprovalDescription, PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import type { ToolDenial } from '#shared/chat-session/tool-denial.ts';
import type { ApprovalPolicy } from '#shared/chat-session/turn-policy.ts';
import { isRecord } from '#shared/json.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import { describeApproval } from './approval-description.ts';
import { type Boundary, describeBoundary } from './auto-review/action-boundary.ts';
import type { AutoReviewer } from './auto-review/auto-reviewer.ts';
import { withEscalation } from './auto-review/escalation-text.ts';
import { createAutoReviewDenial, type Escalation } from './auto-review/review-answer.ts';
import { DraftDocuments, readTexts } from './documents/draft-documents.ts';
import { askOwner, type GuardedTurn } from './guarded-turn.ts';
import type {
  DefaultRuntimeInteractionCoordinator,
  InteractionRequest,
} from './interactions/interaction-coordinator.ts';
import {
  createRuntimeInteractionDenial,
  type SettledInteraction,
} from './interactions/interaction-settlement.ts';
import type { PendingApprovals } from './interactions/pending-approvals.ts';
import { readQuestions } from './interactions/questions.ts';
import type {
  ConfirmationPresentation,
  ResolvedConfirmation,
  ToolConfirmationRegistry,
} from './interactions/tool-confirmation-registry.ts';
import { readInteractionDenial } from './interactions/tool-denial.ts';
import { readNamedScripts } from './named-scripts.ts';
import type { PermissionModeService } from './permission-mode-service.ts';
import type { RequestedAccess, SandboxVerdict, ToolSandbox } from './permission-sandbox.ts';
import { larkIdentityShellBlockReason } from './policy/lark-context.ts';
import type { PolicyVerdict } from './policy/policy-rules.ts';
import type { SecurityPolicy } from './policy/security-policy.ts';
import { judgeShellCall, type PolicyGate } from './policy/shell-verdict.ts';
import type { ExportedVariables } from './replaced-programs.ts';
import type { FindSecretRelease, SecretRelease } from './secret-release.ts';
import { confineReaders } from './read-only-calls.ts';
import { grantedTurnOf, isOwnersTurn, type SessionAutoAllow } from './session-auto-allow.ts';
import { isChange, readToolAction, type ToolAction } from './tool-action.ts';
import { coverageOf, isConfined, type TaskCoverage } from './task-coverage.ts';
import { ToolBudget } from './tool-budget.ts';
import { getTurnMode, isOwnersWork } from './turn-mode.ts';

interface Deps {
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'ask'>;
  approvals: Pick<PendingApprovals, 'registerPendingApproval'>;
  confirmations: Pick<ToolConfirmationRegistry, 'resolveWithKey'>;
  autoAllow: SessionAutoAllow;
  modes: Pick<PermissionModeService, 'getState'>;
  policy: Pick<SecurityPolicy, 'judge'>;
  sandbox?: ToolSandbox;
  findSecretRelease?: FindSecretRelease;
  reviewer?: Pick<AutoReviewer, 'reviewAutoModeAction' | 'settings'>;
  language: () => string;
}

/** A tool call that needs authorisation, from any engine. */
export interface GuardedToolCall {
  turn: GuardedTurn;
  /** The task's folder, against which relative paths are resolved. */
  cwd: string;
  /** The folder in which a command would start. */
  directory: string;
  /** Set for a command of an agent whose shell keeps the variables of earlier ones. */
  exported?: ExportedVariables;
  toolName: string;
  input: Record<string, unknown>;
  /** What the agent says about the call, if its input does not hold that. */
  reason?: string;
  /** Names who asks, if that is not the agent. The call then needs an approval in every mode. */
  requester?: string;
  /** The folder of the plugin whose command this is. */
  pluginRoot?: string;
  toolUseId: string;
  /** The call that started the calling sub-agent; null for the main agent. */
  parentToolUseId: string | null;
  signal: AbortSignal;
  /** The real path that the call wants to touch. It touches no other one after the approval. */
  path?: string;
  /** The same path, if it lies outside the session's directories. */
  blockedPath?: string;
  /** Returns whether the user has attached the file with this real path to the conversation. */
  isAttached?: (file: string) => boolean;
  /** True for a tool of the application that changes nothing. A connector's own claim does not count. */
  isReadOnly?: boolean;
  /** True if somebody else than the owner gets what the call finds in the owner's accounts or notes. */
  isLent?: boolean;
  /** True if the call spends the owner's credits or changes what they have published. */
  usesOwnersAccount?: boolean;
  /** True for the tool of a connector that is not the application's own, which can have taken the name of one that is. */
  isForeign?: boolean;
  /** True if one approval can cover every use of the tool, because it neither sends, shares, pays nor deletes. */
  isRepeatable?: boolean;
  /** True if the input is that of a command-line tool: a `command` with its `args` and what is piped to it. */
  isCommandLine?: boolean;
  /** True for a tool of the application that gets the real values of protected secrets, as connectors' tools do. */
  needsSecrets?: boolean;
  /** The connector and tool names that the user knows, which `toolName` may abbreviate. */
  connectorTool?: { connector: string; name: string };
  /** Reads what a tool says about this very call, such as the names behind its ids. */
  describe?: () => Promise<Partial<ApprovalDescription>>;
  /** Says how to show the call. It is set for the tools of the gateway. */
  displayCall?: (input: Record<string, unknown>) => ToolDisplay;
  /** Says to whom the call goes, if its input does not. */
  recipient?: string;
  /** Returns what the approval lists in place of an input that users could not read. */
  listInput?: (input: Record<string, unknown>) => Record<string, unknown>;
}

export type ToolDecision =
  | { behavior: 'allow'; updatedInput?: Record<string, unknown> }
  | { behavior: 'deny'; denial: ToolDenial };

/** What the rules, the sandbox and the protected secrets say about a call. */
interface Findings {
  mode: PermissionMode;
  action: ToolAction;
  taskDirectory: string;
  gate: PolicyGate;
  /** The rule that `gate` stems from. */
  given?: PolicyVerdict;
  confinement?: SandboxVerdict;
  sentSecret?: SecretRelease;
  /** True if the call only writes a document that the user has not got yet. */
  isDraft: boolean;
  /** The number of identical calls in a row if they are due a prompt, and 0 otherwise. */
  repetitions: number;
}

/** The outcome of weighing them. */
interface Judgement {
  action: ToolAction;
  taskDirectory: string;
  /** The rule that wants the call confirmed. */
  verdict?: PolicyVerdict;
  /** The sandbox's reason to ask in every mode. */
  warning?: string;
  /** Set if the call needs no approval and is asked about only because the agent keeps repeating it. */
  isAllowed: boolean;
  repetitions: number;
  coverage?: TaskCoverage;
  /** What an approval also opens to the command. */
  access?: RequestedAccess;
}

/** An operation that needs its own approval in every permission mode. */
interface ConfirmationRequest
  extends ConfirmationPresentation, Pick<PendingInteraction, 'isWindowOnly'> {
  subChatId: string;
  toolName: string;
  input: Record<string, unknown>;
  toolUseId?: string;
  approvals: ApprovalPolicy;
  signal: AbortSignal;
}

/** Decides on guarded tool calls from the organisation's rules, the permission mode and the user's answers. */
export class ToolPermissions {
  readonly #deps: Deps;
  readonly #budget = new ToolBudget();
  readonly #drafts = new DraftDocuments();
  /** The task description of each sub-agent, by turn and by the call that started it. */
  readonly #subAgentTasks = new WeakMap<GuardedTurn, Map<string | null, string>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Resolves when the call has been decided. An aborted call or turn is denied. */
  async decide(request: GuardedToolCall): Promise<ToolDecision> {
    const { turn } = request;
    const call = { ...request, signal: AbortSignal.any([turn.signal, request.signal]) };
    await waitForChatIdentityScope(turn.identityScope, call.signal);
    return runWithChatIdentityScope(turn.identityScope, async () => {
      if (call.toolName === 'AskUserQuestion') return this.#askQuestions(call);
      const denial = (await this.#findDenial(call)) ?? (await this.#checkBudget(call));
      if (denial) return { behavior: 'deny', denial };
      return {
        behavior: 'allow',
        ...(call.input !== request.input && { updatedInput: call.input }),
      };
    });
  }

  /** Asks for confirmation whatever the mode is. Returns the denial, if any. */
  async confirm(request: ConfirmationRequest): Promise<ToolDenial | undefined> {
    return readInteractionDenial(await this.#askForConfirmation(request));
  }

  #askForConfirmation(request: ConfirmationRequest): Promise<SettledInteraction> {
    const { subChatId, toolName, input, toolUseId, payload, approvals, signal } = request;
    return this.#deps.interactions.ask(
      {
        kind: 'confirmation',
        interactionId: toolUseId,
        subChatId,
        toolName,
        toolInput: input,
        surfaceDetails: request.surfaceDetails,
        payload,
        approvals,
        isWindowOnly: request.isWindowOnly,
      },
      signal,
    );
  }

  /** Remembers what a sub-agent works on, so that its approvals can name it. */
  noteSubAgentTask(turn: GuardedTurn, toolUseId: string, task: string): void {
    const tasks = this.#subAgentTasks.get(turn) ?? new Map<string | null, string>();
    this.#subAgentTasks.set(turn, tasks.set(toolUseId, task));
  }

  /** Remembers the document that a successful call has left. */
  noteWritten(turn: GuardedTurn, toolUseId: string): Promise<void> {
    return this.#drafts.noteWritten(turn, toolUseId);
  }

  async #askQuestions(call: GuardedToolCall): Promise<ToolDecision> {
    const { turn, input, toolUseId, signal } = call;
    const questions = readQuestions(toolUseId, input);
    const request = { ...toRequest(call), kind: 'question' as const, questions };
    const resolution = await this.#deps.approvals.registerPendingApproval(request, signal);
    const denial = readInteractionDenial(resolution);
    if (denial) return { behavior: 'deny', denial };
    // Only the answers are taken over, so that a response cannot alter the questions.
    const answers = resolution.updatedInput?.answers;
    if (isRecord(answers)) {
      const isUsers =
        resolution.resolutionSource === 'user' && resolution.decisionSurface !== 'agent';
      const toolUseId = idInAnswer(call);
      turn.onDecision?.({ type: 'ask-user-question-result', toolUseId, answers, isUsers });
    }
    return { behavior: 'allow', updatedInput: { ...input, answers } };
  }

  async #findDenial(call: GuardedToolCall): Promise<ToolDenial | undefined> {
    const { turn, toolName, toolUseId, input, isReadOnly: isBuiltinRead = false } = call;
    const { confirmations, modes, policy, sandbox } = this.#deps;
    const { requester: steeredBy = turn.policy.steeredBy } = call;
    const mode = getTurnMode({ ...turn.policy, steeredBy }, modes.getState().mode);
    const reviewer = mode === 'auto_review' ? this.#deps.reviewer : undefined;
    const confirmation = call.isForeign ? null : confirmations.resolveWithKey(toolName);
    const sentSecret = this.#deps.findSecretRelease?.(call);
    if (
      !sentSecret &&
      isBuiltinRead &&
      !confirmation &&
      reviewer?.settings.triggerStrategy !== 'all_actions'
    )
      return undefined;
    // A connector's tool has no paths to compare with the folder.
    const taskDirectory = call.connectorTool
      ? call.cwd
      : await new FileAccess(call.cwd).resolve('.');
    const action = await readToolAction({ ...call, cwd: taskDirectory });
    // What is deleted is what is judged and shown here, wherever a link in the agent's path may lead by then.
    if (action.kind === 'deletion') call.input = { ...input, paths: action.paths };
    if (turn.mode === 'plan' && isChange(action) && (confirmation || !isBuiltinRead)) {
      return blocked('The user wants a plan first, so nothing may be run or changed yet.');
    }

    const command = action.kind === 'command' ? action.command : undefined;
    const identityBlock = command && larkIdentityShellBlockReason(command);
    if (identityBlock) return blocked(identityBlock);
    const { gate, verdict: given } = judgeShellCall(policy, mode, { command, toolUseId });
    if (gate.decision === 'forbidden') {
      return blocked(`The organisation does not allow this. ${given?.justification.en ?? ''}`);
    }
    if (confirmation) {
      const outcome = await this.#runConfirmation(call, confirmation);
      if (outcome !== 'ordinary' && (outcome || !sentSecret)) return outcome;
    }
    const confinement = await sandbox?.judgeAction(turn, action, call.cwd);
    if (confinement?.decision === 'forbidden') return blocked(confinement.reason);

    const { judgement, release, isReviewable } = this.#weigh(call, {
      mode,
      action,
      taskDirectory,
      gate,
      given,
      confinement,
      sentSecret,
      isDraft: await this.#isSandboxedDraft(call, action, taskDirectory),
      // A repetition is what the agent asked for again, whatever the call was narrowed to since.
      repetitions: this.#budget.countRepetitions(turn, toolName, input),
    });
    const place = action.kind === 'command' && existsSync(action.directory) && action.directory;
    const isPlaceGone = (): boolean => place !== false && !existsSync(place);
    let denial: ToolDenial | undefined;
    if (reviewer && isReviewable) {
      const boundary = await describeBoundary(action, {
        isOutside: call.blockedPath !== undefined,
        isFlagged: judgement.verdict !== undefined,
        isGranted: confinement?.decision === 'allow',
        isBuiltinRead,
        rulesEnabled: reviewer.settings.rulesEnabled,
        taskFolder: taskDirectory,
        access: judgement.access,
      });
      denial = await this.#review(reviewer, call, judgement, boundary);
    } else if (!judgement.isAllowed || judgement.repetitions > 0) {
      denial = await this.#askUser(call, judgement);
    }
    if (denial) return denial;
    // The shell would start in the task's folder instead, where the same command may destroy something else.
    if (isPlaceGone()) return blocked('The folder of the command was removed, so it was not run.');
    release?.grant();
    judgement.access?.grant();
    confineCommand(call, action, mode);
    return undefined;
  }

  /** In a sandbox, new documents in the task's folder can neither replace nor run anything. */
  async #isSandboxedDraft(
    { turn, toolUseId }: GuardedToolCall,
    action: ToolAction,
    taskFolder: string,
  ): Promise<boolean> {
    if (turn.policy.executionEnvironment !== 'sandbox') return false;
    const documents = action.kind === 'command' ? action.documents : readTexts(action, taskFolder);
    return this.#drafts.areDrafts(turn, toolUseId, documents);
  }

  /** Decides whether a call that nothing forbids needs an approval, and what the user has to be told. */
  #weigh(
    { turn, requester, isLent = false }: GuardedToolCall,
    findings: Findings,
  ): { judgement: Judgement; release?: SecretRelease; isReviewable: boolean } {
    const { mode, action, taskDirectory, gate, given, confinement, repetitions } = findings;
    const { agreedAccess, agreedFolder = taskDirectory } = turn.policy.approvals;
    const verdict = gate.decision === 'prompt' ? given : undefined;
    const isHarmless = action.kind === 'command' && action.isReadOnly;
    const release = isHarmless ? undefined : findings.sentSecret;
    const risk = confinement?.decision === 'prompt' ? confinement.warning : undefined;
    const warning = release && risk ? `${release.warning} ${risk}` : (release?.warning ?? risk);
    const access = confinement && 'access' in confinement ? confinement.access : undefined;
    // A rule that demands a prompt demands it every time, so no task-wide approval is offered. Access is for one command,
    // and what the user has approved for the agent is not for a plugin.
    const isDemanded = verdict !== undefined || warning !== undefined;
    const coverage =
      isDemanded || access || requester !== undefined
        ? undefined
        : coverageOf(action, taskDirectory);
    const isGranted = confinement?.decision === 'allow';
    // Full access is the owner's. It lends nobody else the owner's accounts.
    const isFree =
      (mode === 'full_access' && !isLent) ||
      isHarmless ||
      findings.isDraft ||
      (action.kind === 'command' && action.relayedCalls !== undefined);
    const isReplaced = action.kind === 'command' && action.usesReplacedPrograms;
    const isApproved =
      (gate.kind === 'terminal' && gate.decision === 'allow' && !isReplaced && !access) ||
      this.#isAllowedForTask(turn, coverage?.key) ||
      (agreedAccess === 'folder' &&
        agreedFolder === taskDirectory &&
        !isDemanded &&
        !access &&
        isConfined(action, taskDirectory, turn.policy));
    const isAllowed = !warning && (isApproved || isGranted || (!verdict && isFree));
    return {
      judgement: {
        action,
        taskDirectory,
        verdict,
        warning,
        isAllowed,
        repetitions,
        coverage,
        access,
      },
      release,
      isReviewable: !isApproved && gate.kind !== 'terminal' && !warning && repetitions === 0,
    };
  }

  async #review(
    reviewer: NonNullable<Deps['reviewer']>,
    call: GuardedToolCall,
    judgement: Judgement,
    boundary: Boundary,
  ): Promise<ToolDenial | undefined> {
    const { turn, toolName, toolUseId, input, signal } = call;
    const answer = await reviewer.reviewAutoModeAction({
      ...boundary,
      subChatId: turn.subChatId,
      id: toolUseId,
      kind: judgement.action.kind,
      payload: { toolName, arguments: input },
      recipient: call.recipient,
      shown: await call.describe?.().catch(() => undefined),
      signal,
      askUser: (escalation) => this.#askUser(call, { ...judgement, isAllowed: false }, escalation),
    });
    if (answer.allowed) return undefined;
    // A denial of a gateway tool cannot end the turn by itself.
    if (answer.result?.interruptTurn) {
      turn.stop({
        taskStatus: 'failed',
        error: createTranslator(this.#deps.language())('permissions.review.stopped'),
      });
    }
    return createAutoReviewDenial(answer);
  }

  async #askUser(
    call: GuardedToolCall,
    judgement: Judgement,
    escalation?: Escalation,
  ): Promise<ToolDenial | undefined> {
    const { turn, input } = call;
    const { action, taskDirectory, warning, isAllowed, repetitions, coverage } = judgement;
    const language = this.#deps.language();
    this.#budget.reset(turn);
    // Only a sandbox confines what the agent may have written into them.
    const readScripts = async () =>
      action.kind === 'command' && action.environment === 'local' && action.documents.length === 0
        ? readNamedScripts(action.command, {
            ...action,
            taskFolder: taskDirectory,
            pluginRoot: call.pluginRoot,
          })
        : undefined;
    const scripts = await readScripts();
    const description = await describeApproval(language, {
      ...judgement,
      scripts,
      action: withRealNames(action, call),
      subAgentTask: this.#subAgentTasks.get(turn)?.get(call.parentToolUseId),
      input: call.listInput?.(input) ?? input,
      reason: call.reason,
      recipient: call.recipient,
      requester: call.requester ?? turn.policy.steeredBy,
      display: call.displayCall?.(input),
    });
    // The ordinary description says enough if the tool cannot find out more.
    Object.assign(description, await call.describe?.().catch(() => undefined));
    if (warning) description.warning = warning;
    const t = createTranslator(language);
    const until = t(`permissions.${isOwnersTurn(turn) ? 'untilQuit' : 'untilAnswered'}`);
    if (!isAllowed) description.taskCoverage = coverage?.describe(t, until);
    // The card is about these files anyway.
    const documents = action.kind === 'command' ? action.documents : [];
    const opened = judgement.access?.places
      .filter((place) => !documents.some(({ original }) => original === place.path))
      .map(({ path, access }) => ({ name: t(`permissions.opens.${access}`), value: path }));
    if (opened) description.details = [...(description.details ?? []), ...opened];
    const request: InteractionRequest = {
      ...toRequest(call),
      // Only the owner may open a protected place or release a secret.
      ...((warning || isUnconfined(judgement)) && {
        approvals: askOwner(turn.policy),
      }),
      kind: isAllowed ? 'repeated-tool' : 'permission',
      semanticKind: action.kind,
      isDemanded: judgement.verdict !== undefined || warning !== undefined,
      ...(repetitions > 0 && { repeatedTool: { count: repetitions } }),
      surfaceDetails: withEscalation(description, escalation, t),
    };
    const denial = await this.#askForPermission(
      call,
      request,
      isAllowed ? undefined : coverage?.key,
    );
    // Another call may have changed a script while the question was open.
    if (!denial && !isDeepStrictEqual(await readScripts(), scripts)) {
      return this.#askUser(call, judgement, escalation);
    }
    const scope = this.#isAllowedForTask(turn, coverage?.key) ? 'task' : 'once';
    if (!denial) this.#deps.sandbox?.noteApproval(turn, action, scope);
    return denial;
  }

  #isAllowedForTask(turn: GuardedTurn, coverage?: string): boolean {
    if (coverage === undefined) return false;
    const { subChatId } = turn;
    const turnId = grantedTurnOf(turn);
    return this.#deps.autoAllow.isSessionAutoAllowEnabled({ subChatId, turnId, coverage });
  }

  /** Runs a tool's own confirmation in place of the ordinary approval. */
  async #runConfirmation(
    guarded: GuardedToolCall,
    { handler, isAnswerableInChat }: ResolvedConfirmation,
  ): Promise<ToolDenial | 'ordinary' | undefined> {
    const { turn, toolName, toolUseId, signal } = guarded;
    const call = { subChatId: turn.subChatId, toolUseId, signal };
    let denial: ToolDenial | undefined;
    let hasAsked = false;
    const ask = async ({ coverage, ...shown }: ConfirmationPresentation): Promise<boolean> => {
      hasAsked = true;
      if (this.#isAllowedForTask(turn, coverage)) return true;
      this.#budget.reset(turn);
      const { isAnswerableInChat: mayLeave = isAnswerableInChat } = shown;
      const request = {
        ...call,
        ...shown,
        toolName,
        input: guarded.input,
        approvals: askOwner(turn.policy, mayLeave),
        isWindowOnly: !mayLeave,
      };
      const resolution = await this.#askForConfirmation(request);
      denial = readInteractionDenial(resolution);
      if (!denial && resolution.scope === 'task' && coverage !== undefined) {
        const { subChatId } = turn;
        this.#deps.autoAllow.enable({ subChatId, turnId: grantedTurnOf(turn), coverage });
      }
      return denial === undefined;
    };
    const replaceInput = (judged: Record<string, unknown>): void => void (guarded.input = judged);
    const describe = (read: GuardedToolCall['describe']): void => void (guarded.describe = read);
    const answer = await handler(guarded.input, { ...call, ask, describe, replaceInput });
    if (answer === 'ordinary') return answer;
    // What the owner gets without a question, such as an attachment, is not for everybody.
    if (answer) return !hasAsked && isForOthers(guarded) ? 'ordinary' : undefined;
    return denial ?? blocked('The call was not confirmed, so it was not made.');
  }

  /** Asks whether to continue once the turn has used up its budget, and stops the turn on a refusal. */
  async #checkBudget(call: GuardedToolCall): Promise<ToolDenial | undefined> {
    const { turn, toolName, input: toolInput, signal } = call;
    const budget = this.#budget.countCall(turn, toolName);
    if (!budget) return undefined;
    const { subChatId, policy } = turn;
    const request = { subChatId, toolName, toolInput, budget, approvals: policy.approvals };
    const resolution = await this.#deps.interactions.ask({ ...request, kind: 'budget' }, signal);
    const denial = readInteractionDenial(resolution);
    if (denial) turn.stop({ taskStatus: 'cancelled' });
    return denial;
  }

  async #askForPermission(
    call: GuardedToolCall,
    request: InteractionRequest,
    coverage: string | undefined,
  ): Promise<ToolDenial | undefined> {
    const { approvals, autoAllow } = this.#deps;
    const { subChatId } = request;
    const turnId = grantedTurnOf(call.turn);
    // A task-wide approval also settles the parallel calls that it covers.
    const covered = new AbortController();
    const stopListening = autoAllow.onEnabled((grant) => {
      const isMeant = grant.subChatId === subChatId && grant.turnId === turnId;
      if (isMeant && grant.coverage === coverage) covered.abort();
    });
    try {
      const answerable = AbortSignal.any([call.signal, covered.signal]);
      const resolution = await approvals.registerPendingApproval(request, answerable);
      if (covered.signal.aborted) return undefined;
      const { approved, message, settlementReason, interrupt } = resolution;
      const isAnswered = settlementReason === 'resolved' && !interrupt;
      call.turn.onDecision?.({
        type: 'permission-result',
        toolUseId: idInAnswer(call),
        approved,
        ...(isAnswered ? { message } : { isUnanswered: true }),
      });
      if (approved && resolution.scope === 'task' && coverage !== undefined) {
        autoAllow.enable({ subChatId, turnId, coverage });
      }
      return readInteractionDenial(resolution);
    } finally {
      stopListening();
    }
  }
}

function toRequest(call: GuardedToolCall) {
  const { turn, toolUseId: interactionId, toolName, input } = call;
  const { subChatId, policy } = turn;
  // A guest can approve what the agent does for them, but not the use of the owner's accounts.
  const isOwners = call.connectorTool !== undefined || call.usesOwnersAccount === true;
  const approvals = isOwners ? askOwner(policy) : policy.approvals;
  return { subChatId, interactionId, toolName, toolInput: input, approvals };
}

/** Returns whether somebody else than the owner gains by what the call does with the owner's accounts. */
function isForOthers({
  turn: { policy },
  connectorTool,
  isLent = false,
  usesOwnersAccount = false,
}: GuardedToolCall): boolean {
  if (connectorTool) return isLent || policy.application !== undefined;
  return usesOwnersAccount && !isOwnersWork(policy);
}

function withRealNames(action: ToolAction, { connectorTool }: GuardedToolCall): ToolAction {
  return action.kind === 'tool' ? { ...action, ...connectorTool } : action;
}

/** Returns the call's id in the answer, where a sub-agent's calls are nested under the call that started it. */
function idInAnswer({ toolUseId, parentToolUseId }: GuardedToolCall): string {
  return parentToolUseId === null ? toolUseId : `${parentToolUseId}:${toolUseId}`;
}

/** Returns whether nothing keeps the call in the task's folder. A guest's own folder is the task's. */
function isUnconfined({
  action,
  taskDirectory,
}: Pick<Judgement, 'action' | 'taskDirectory'>): boolean {
  if (action.kind === 'command') {
    const { documents, environment } = action;
    return documents.length > 0
      ? documents.some(({ original }) => original !== undefined)
      : environment === 'local';
  }
  const paths = 'path' in action ? [action.path] : action.kind === 'deletion' ? action.paths : [];
  return paths.some((file) => !isPathInside(taskDirectory, file));
}

function blocked(message: string): ToolDenial {
  return createRuntimeInteractionDenial({ settlementReason: 'policy-blocked', message });
}

/** Has the very command run that was judged, and maybe shown. */
function confineCommand(
  call: GuardedToolCall,
  action: Awaited<ReturnType<typeof readToolAction>>,
  mode: ReturnType<typeof getTurnMode>,
): void {
  const { input } = call;
  if (action.kind !== 'command') return;
  // A script must not find another way to use the approval.
  const [first, ...others] = action.environment === 'local' ? action.documents : [];
  if (first && mode !== 'full_access') {
    const calls = [first, ...others].map(({ confined }) => confined).join('\n');
    call.input = { ...input, command: others.length > 0 ? `(set -e\n${calls}\n)` : calls };
  }
  if (action.relayedCalls) call.input = { ...input, command: action.relayedCalls };
  if (action.isReadOnly && action.documents.length === 0) {
    call.input = { ...input, command: confineReaders(action.command) };
  }
}
