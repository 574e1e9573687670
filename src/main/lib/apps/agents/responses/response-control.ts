import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import type { Acknowledgement, AnswerDisposition } from '../owner/agent-run.ts';
import { type AgentResponse, isTerminalStatus } from '../response-model.ts';
import type { AnswerReceipts } from './answer-receipts.ts';
import { assertAnswerable, readAnswer } from './answers.ts';
import type { AgentResponseContext, ResponseAccess } from './response-access.ts';
import { readClientRequestId, readParams } from './response-requests.ts';
import type { ResponseRuns } from './response-runs.ts';
import type { ResponseAdmissionRepository } from './response-store.ts';
import type { RunOwner } from './run-owner.ts';

interface Deps {
  readonly access: ResponseAccess;
  readonly store: Pick<ResponseAdmissionRepository, 'waitForSourceEvent' | 'isTerminal'>;
  readonly receipts: AnswerReceipts;
  readonly runs: Pick<ResponseRuns, 'isRunning' | 'requestCancel' | 'cancelQueued'>;
  readonly owner: Pick<RunOwner, 'respondToInteraction'>;
  /** Returns whether the user has asked for a running response. Only the user can stop it and answer its questions. */
  readonly isOfUser: (responseId: string) => boolean;
  readonly now: () => number;
}

const refusals: Partial<Record<AnswerDisposition, AgentCapabilityErrorCode>> = {
  not_respondable: 'INTERACTION_NOT_RESPONDABLE',
  type_mismatch: 'INTERACTION_TYPE_MISMATCH',
  expired: 'INTERACTION_EXPIRED',
  conflict: 'INTERACTION_CONFLICT',
  not_found: 'RESPONSE_NOT_FOUND',
};

/** Lets an application cancel its responses and answer the questions in them. */
export class ResponseControl {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Cancels a response, and returns it once the cancellation is stored. */
  async cancel(
    context: AgentResponseContext,
    responseId: string,
    params: unknown,
  ): Promise<AgentResponse> {
    const { access, runs, isOfUser } = this.#deps;
    const assertUsable = access.open(context);
    const clientRequestId = readClientRequestId(readParams(params, 'cancel').clientRequestId);
    const { scope, response } = access.locate(context, responseId);
    if (isTerminalStatus(response.status)) throw alreadyTerminal();
    if (isOfUser(responseId)) {
      const message = 'The user has asked for this response, and only the user can stop it';
      throw new AgentCapabilityError('PERMISSION_DENIED', message, { param: 'responseId' });
    }
    if (runs.isRunning(responseId)) {
      const result = await runs.requestCancel(responseId, clientRequestId);
      await this.#awaitAcceptance(context, responseId, result, 'cancel request');
      assertUsable();
    } else {
      runs.cancelQueued(scope.appId, responseId);
    }
    return access.locate(context, responseId).response;
  }

  /** Answers a question of the agent, and returns the response once the answer is stored. */
  async respond(
    context: AgentResponseContext,
    responseId: string,
    params: unknown,
  ): Promise<AgentResponse> {
    const { access, receipts, owner, isOfUser, now } = this.#deps;
    const assertUsable = access.open(context);
    const request = readParams(params, 'respond');
    const clientResponseId = readClientRequestId(request.clientResponseId, 'clientResponseId');
    const interactionId = readClientRequestId(request.interactionId, 'interactionId');
    const answer = readAnswer(request.response);
    const { scope, response } = access.locate(context, responseId);
    const answerDigest = canonicalJsonDigest(answer);
    const key = { appId: scope.appId, responseId, clientResponseId };
    const receipt = receipts.find(key);
    if (receipt) {
      const isSame =
        receipt.interactionId === interactionId && receipt.answerDigest === answerDigest;
      if (isSame) return response;
      const message = 'The accepted answer differs from this retry';
      throw new AgentCapabilityError('INTERACTION_CONFLICT', message);
    }
    if (isTerminalStatus(response.status)) throw alreadyTerminal();
    if (isOfUser(responseId)) {
      const message = 'The agent has asked the user';
      throw new AgentCapabilityError('INTERACTION_NOT_RESPONDABLE', message);
    }
    if (response.pendingInteraction) {
      assertAnswerable(response.pendingInteraction, interactionId, answer, now());
    }
    const result = await owner.respondToInteraction({
      ownerRunId: responseId,
      interactionId,
      clientResponseId,
      response: answer,
    });
    if (isAccepted(result)) receipts.save(key, { interactionId, answerDigest });
    await this.#awaitAcceptance(context, responseId, result, 'interaction response');
    assertUsable();
    return access.locate(context, responseId).response;
  }

  /** Waits until the event is stored that records what the owner has accepted. Throws if it has refused. */
  async #awaitAcceptance(
    { binding }: AgentResponseContext,
    responseId: string,
    { disposition, barrierSourceEventId }: Acknowledgement<AnswerDisposition>,
    subject: string,
  ): Promise<void> {
    const refusal = refusals[disposition];
    if (refusal) {
      throw new AgentCapabilityError(refusal, `Agent Owner rejected ${subject}: ${disposition}`);
    }
    if (barrierSourceEventId !== undefined) {
      await this.#awaitBarrier(binding, responseId, barrierSourceEventId);
    }
    if (disposition === 'run_terminal') throw alreadyTerminal();
  }

  async #awaitBarrier(
    { appId, signal }: AgentResponseContext['binding'],
    responseId: string,
    sourceEventId: string,
  ): Promise<void> {
    const { access, store } = this.#deps;
    const ended = AbortSignal.any([access.ended, ...(signal ? [signal] : [])]);
    const result = await store.waitForSourceEvent(appId, responseId, sourceEventId, ended);
    if (result === 'journaled') return;
    access.assertAvailable();
    if (result === 'aborted') {
      const message = 'runtime stopped before the reliable event barrier completed';
      throw new AgentCapabilityError('RUNTIME_UNAVAILABLE', message);
    }
    if (store.isTerminal(appId, responseId)) {
      const message = 'Agent response ended before the operation was committed';
      throw new AgentCapabilityError('RESPONSE_TERMINAL', message);
    }
    const message = 'agent reliable event source failed before the barrier completed';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  }
}

function isAccepted({ disposition }: Acknowledgement<AnswerDisposition>): boolean {
  return disposition === 'accepted' || disposition === 'already_accepted';
}

function alreadyTerminal(): AgentCapabilityError {
  return new AgentCapabilityError('RESPONSE_TERMINAL', 'agent response is already terminal');
}
