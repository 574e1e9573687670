import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type {
  SettledInteraction,
  SettlementReason,
} from '#main/lib/permissions/interactions/interaction-settlement.ts';
import { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { DesktopSessionSdkError, invalidRequest } from '../../../session-sdk/errors.ts';
import { buildFrameMeta, type SessionFrame, updateFrame } from '../frame-records.ts';
import { cleanMessageBody, type ProjectionContext } from '../projection-context.ts';
import {
  logQuestionDiagnostic,
  type QuestionDiagnostic,
  tracePermissionIntentOutbound,
  trackRemoteInteraction,
} from './diagnostics.ts';
import { answeredInput, questionAnswerTexts } from './question-answers.ts';
import {
  type Answerability,
  answerOptions,
  buildRequestFrame,
  remoteKinds,
  type RequestFrame,
} from './request-frame.ts';

interface Deps {
  interactions: DefaultRuntimeInteractionCoordinator;
  /** Returns undefined if other devices do not follow the conversation. */
  resolveContext: (subChatId: string) => ProjectionContext | undefined;
  outboundTurnId: (subChatId: string) => string | undefined;
  publish: (sessionId: string, frame: SessionFrame, outboundTurnId?: string) => unknown;
  recordOutboundClosed?: (sessionId: string, requestId: string) => void;
  /** Explains in plain words what a command does. `toolCallId` is the key of the interaction. */
  resolveCommandIntent?: (command: {
    subChatId: string;
    toolCallId: string;
  }) => Promise<string | null>;
  logQuestion?: (record: QuestionDiagnostic) => void;
}

interface PendingRequest {
  context: ProjectionContext;
  interaction: PendingInteraction;
  frame: RequestFrame;
  unsupportedReason: Answerability['unsupportedReason'];
  outboundTurnId: string | undefined;
  signal: AbortSignal | undefined;
  /** Whether an answer is being applied. */
  isResponding: boolean;
}

/** A user's answer from another device. */
interface RemoteAnswer {
  requestId: string;
  /** Undefined if the user has dismissed the request. */
  optionId?: string | undefined;
  texts?: readonly string[];
}

const log = createCategoryLogger('RemoteInteractions');

/** Says whether the request can be answered from another device. */
export function answerability({
  isResponding,
  unsupportedReason,
}: Pick<PendingRequest, 'isResponding' | 'unsupportedReason'>): Answerability {
  const reason = isResponding ? 'RESPONSE_IN_PROGRESS' : unsupportedReason;
  return { answerSupported: reason === null, unsupportedReason: reason };
}

/**
 * Shows the questions and approvals of running turns on the user's other devices, and takes the answers from there.
 * The coordinator accepts one answer, wherever it comes from.
 */
export class InteractionBridge {
  readonly #deps: Deps;
  readonly #scope = requireChatIdentityScope();
  readonly #approvals: PendingApprovals;
  readonly #requests = new Map<string, PendingRequest>();
  readonly #stops: Dispose[];
  #isDisposed = false;

  constructor(deps: Deps) {
    const { interactions } = deps;
    this.#deps = deps;
    this.#approvals = new PendingApprovals({
      interactions,
      confirmations: toolConfirmationRegistry,
      log,
    });
    this.#stops = [
      interactions.onChanged(({ pendingInteractions }) => {
        for (const interaction of pendingInteractions)
          if (!this.#requests.has(interaction.interactionKey)) this.#open(interaction);
      }),
      interactions.onSettled(({ interaction, resolution }) => {
        const request = this.#requests.get(interaction.interactionKey);
        if (!request) return;
        const closing = runWithChatIdentityScope(this.#scope, () =>
          this.#close(request, resolution),
        );
        closing.catch((error: unknown) => {
          const fields = { requestId: interaction.interactionKey, error: errorMessage(error) };
          log.warn('Failed to close a request on other devices', fields);
        });
      }),
    ];

    for (const interaction of interactions.snapshot()) this.#open(interaction);
  }

  /** Applies an answer. Returns false if the request is no longer open, and throws if the answer does not fit it. */
  answer(sessionId: string, message: JsonRpcMessage): boolean {
    const answer = readAnswer(message);
    const request = this.#requests.get(answer.requestId);
    if (request?.context.sessionId !== sessionId) return false;
    const { answerSupported, unsupportedReason } = answerability(request);
    if (!answerSupported) {
      throw new DesktopSessionSdkError(
        'FAILED_PRECONDITION',
        'UNSUPPORTED_OPERATION',
        'the request has to be answered at the computer',
        { unsupportedReason: String(unsupportedReason) },
      );
    }
    const response = toResponse(request, answer, message);
    const { deadline } = request.interaction;
    if (deadline && deadline.expiresAt <= Date.now()) return false;
    request.isResponding = true;
    try {
      const isApplied = this.#approvals.respond(response, 'phone');
      this.#logAsk(request, { stage: 'answer', result: isApplied ? 'applied' : 'too_late' });
      return isApplied;
    } finally {
      request.isResponding = false;
    }
  }

  /** Returns the open requests of a session. */
  pending(sessionId: string): Record<string, unknown>[] {
    return [...this.#requests.values()]
      .filter(({ context }) => context.sessionId === sessionId)
      .map((request) => ({
        permissionRequestId: request.interaction.interactionKey,
        kind: remoteKinds[request.interaction.kind],
        toolCall: request.frame.params.toolCall,
        options: request.frame.params.options,
        ...answerability(request),
      }));
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const stop of this.#stops) stop();
    this.#requests.clear();
  }

  #logAsk(
    { context, interaction, outboundTurnId }: PendingRequest,
    record: QuestionDiagnostic,
  ): void {
    if (interaction.kind !== 'question') return;
    const { sessionId, subChatId } = context;
    const { interactionKey: requestId, interactionId: toolCallId } = interaction;
    const { logQuestion = logQuestionDiagnostic } = this.#deps;
    logQuestion({ sessionId, subChatId, requestId, toolCallId, outboundTurnId, ...record });
  }

  #open(interaction: PendingInteraction): void {
    const { subChatId, interactionKey, interactionId: toolCallId, toolName } = interaction;
    const context = this.#deps.resolveContext(subChatId);
    if (!context) return;
    const outboundTurnId = this.#deps.outboundTurnId(subChatId);
    const canExplain = this.#deps.resolveCommandIntent !== undefined;
    const request: PendingRequest = {
      ...buildRequestFrame(interaction, context, { canExplain }),
      context,
      interaction,
      outboundTurnId,
      signal: this.#deps.interactions.getSignal(interactionKey),
      isResponding: false,
    };
    this.#requests.set(interactionKey, request);
    this.#deps.publish(context.sessionId, request.frame, outboundTurnId);
    tracePermissionIntentOutbound({ toolCallId, toolName }, [request.frame]);
    trackRemoteInteraction(context.sessionId, remoteKinds[interaction.kind], 'pending');
    this.#logAsk(request, { stage: 'publish', result: 'published' });
    void this.#supplementIntent(request);
  }

  /** Adds the explanation of a command to its request when it is there. */
  async #supplementIntent(request: PendingRequest): Promise<void> {
    const { resolveCommandIntent } = this.#deps;
    const { context, interaction, frame, signal, outboundTurnId } = request;
    const { rawInput } = frame.params.toolCall;
    const { interactionKey: requestId, interactionId: toolCallId } = interaction;
    if (!resolveCommandIntent || !isRecord(rawInput) || rawInput.intentState !== 'pending') return;
    const { subChatId, sessionId } = context;
    let intent = '';
    try {
      intent = (await resolveCommandIntent({ subChatId, toolCallId: requestId })) ?? '';
    } catch {
      // The command itself is shown.
    }
    if (this.#isDisposed || signal?.aborted || this.#requests.get(requestId) !== request) return;
    const intentState = intent === '' ? 'unavailable' : 'ready';
    const dovri = {
      ...buildFrameMeta(context)?.dovri,
      permissionIntent: { toolCallId, intentState, text: cleanMessageBody(intent, context) },
    };
    try {
      const update = { sessionUpdate: 'session_info_update', _meta: { dovri } };
      const supplement = updateFrame(context, update);
      await runWithChatIdentityScope(this.#scope, () =>
        this.#deps.publish(sessionId, supplement, outboundTurnId),
      );
    } catch (error) {
      const fields = { requestId, error: errorMessage(error) };
      log.warn('Failed to publish permission intent supplement', fields);
    }
  }

  async #close(request: PendingRequest, resolution: SettledInteraction): Promise<void> {
    const { context, interaction, outboundTurnId } = request;
    const { interactionKey: requestId, interactionId: toolCallId, kind } = interaction;
    const { sessionId } = context;
    if (this.#requests.get(requestId) !== request) return;
    this.#requests.delete(requestId);
    const { settlementReason, approved } = resolution;
    const status = closingStatus(settlementReason, approved);
    const resolvedBy = resolvers[settlementReason];
    trackRemoteInteraction(sessionId, remoteKinds[kind], 'resolved');
    const dovri = {
      ...buildFrameMeta(context)?.dovri,
      confirmationId: requestId,
      confirmationStatus: status,
      title: '',
      permissionKind: remoteKinds[kind],
      permission: { toolCallId, resolvedBy, outcome: outcomeOf(settlementReason, approved) },
    };
    const record = { stage: 'close', phase: status, source: resolvedBy } as const;
    try {
      const update = { sessionUpdate: 'session_info_update', _meta: { dovri } };
      await this.#deps.publish(sessionId, updateFrame(context, update), outboundTurnId);
      this.#deps.recordOutboundClosed?.(sessionId, requestId);
      this.#logAsk(request, { ...record, result: 'published' });
    } catch (error) {
      this.#logAsk(request, {
        ...record,
        result: 'publish_failed',
        errorCode: errorCode(error) ?? '',
      });
      throw error;
    }
  }
}

/** Reads the response to a request, or the message that names the request by its id. */
function readAnswer(message: JsonRpcMessage): RemoteAnswer {
  if ('method' in message) {
    const { permissionRequestId, outcome, optionId, answerTexts } = message.params ?? {};
    if (message.method !== SESSION_METHOD.answer || typeof permissionRequestId !== 'string')
      throw invalidRequest('invalid permission response parameters');
    return {
      requestId: permissionRequestId,
      optionId: outcome === 'selected' ? String(optionId) : undefined,
      ...(Array.isArray(answerTexts) && { texts: answerTexts.map(String) }),
    };
  }
  const result = 'result' in message && isRecord(message.result) ? message.result : {};
  const outcome = isRecord(result.outcome) ? result.outcome : result;
  const isSelected = outcome.outcome === 'selected';
  return {
    requestId: String(message.id),
    optionId: isSelected ? String(outcome.optionId) : undefined,
  };
}

type Response = Parameters<PendingApprovals['respond']>[0];

function toResponse(
  request: PendingRequest,
  { optionId, texts }: RemoteAnswer,
  message: JsonRpcMessage,
): Response {
  const { interaction } = request;
  const { kind, interactionKey: toolUseId } = interaction;
  const { allow, allowTask, deny } = answerOptions;
  const isOffered =
    optionId === undefined ||
    optionId === allow ||
    optionId === deny ||
    (optionId === allowTask && interaction.surfaceDetails?.taskCoverage !== undefined);
  if (!isOffered) throw invalidRequest('the request has no such option', 'optionId');
  const approved = optionId === allow || optionId === allowTask;
  if (kind === 'budget') return { kind, toolUseId, choice: approved ? 'continue' : 'abort' };
  if (!approved) {
    const isDismissed = optionId === undefined;
    return {
      kind: 'approval',
      toolUseId,
      approved,
      ...(isDismissed && { denialReason: 'cancelled' }),
    };
  }
  if (kind === 'question') {
    const result = 'result' in message ? message.result : undefined;
    const answers = texts ?? questionAnswerTexts(request, result);
    const clean = (label: string): string => cleanMessageBody(label, request.context);
    const updatedInput = answeredInput(interaction, answers, clean);
    return { kind: 'approval', toolUseId, approved, updatedInput };
  }
  return { kind: 'approval', toolUseId, approved, scope: optionId === allowTask ? 'task' : 'once' };
}

const resolvers: Record<SettlementReason, string> = {
  resolved: 'user',
  'policy-blocked': 'policy',
  cancelled: 'system',
  'timed-out': 'timeout',
  undeliverable: 'system',
  'authorization-changed': 'policy',
};

function closingStatus(reason: SettlementReason, approved: boolean): string {
  switch (reason) {
    case 'resolved':
      return approved ? 'approved' : 'rejected';
    case 'policy-blocked':
      return 'rejected';
    case 'cancelled':
    case 'undeliverable':
      return reason;
    case 'timed-out':
      return 'timed_out';
    case 'authorization-changed':
      return 'superseded';
  }
}

function outcomeOf(reason: SettlementReason, approved: boolean): string {
  if (reason === 'resolved' || reason === 'policy-blocked')
    return approved ? 'approved' : 'rejected';
  return 'cancelled';
}
