import { randomUUID } from 'node:crypto';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import type { AgentInputItem, AgentResponseScope } from '../response-model.ts';
import type { QueueStore } from './queue-store.ts';
import type { RequestAdmission } from './request-admission.ts';
import type { ResponseAccess } from './response-access.ts';
import { type CreateRequest, readPlainText } from './response-requests.ts';
import type { ResponseRuns } from './response-runs.ts';
import type { ResponseAdmissionRepository } from './response-store.ts';
import type { SessionInput } from './session-input-rows.ts';
import type { SessionInputService } from './session-inputs.ts';
import type { AgentSessionKey, SessionQueue } from './session-queue.ts';

interface Deps {
  readonly databases: AppAgentDatabases;
  readonly access: Pick<ResponseAccess, 'assertAvailable' | 'ended'>;
  readonly admission: Pick<RequestAdmission, 'accept'>;
  readonly store: Pick<ResponseAdmissionRepository, 'updateQueuedInput'>;
  readonly queues: Pick<QueueStore, 'saveOrder'>;
  readonly inputs: SessionInputService;
  readonly runs: Pick<ResponseRuns, 'cancelQueued' | 'steer'>;
  readonly queue: Pick<SessionQueue, 'getQueueState' | 'isHeld' | 'reorderQueue'>;
  /** Called with each response that answers an input, as soon as it is stored. */
  readonly onStored: (scope: AgentResponseScope, responseId: string) => void;
  readonly log: CategoryLogger;
}

/**
 * Brings what was sent to a session to its agent, and changes it as long as it waits. An input that does not join the
 * running response has a response of its own, which changes with it.
 */
export class WaitingInputs {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws while the user is editing an input, which an application must not change then. */
  assertNotEdited(session: AgentSessionKey, inputId: string): void {
    const { inputs, queue } = this.#deps;
    const { responseId } = inputs.get(session, inputId);
    if (responseId === undefined || !queue.isHeld(session, responseId)) return;
    throw new AgentCapabilityError('REVISION_CONFLICT', 'The user is editing this input');
  }

  /** Changes what a waiting input says. */
  update(
    session: AgentSessionKey,
    inputId: string,
    change: { expectedRevision: number; input: AgentInputItem[] },
  ): SessionInput {
    const { access, inputs, store, databases } = this.#deps;
    access.assertAvailable();
    const { responseId } = inputs.get(session, inputId);
    return databases
      .forApp(session.appId)
      .transaction(() => {
        const updated = inputs.update(session, inputId, change);
        if (responseId) store.updateQueuedInput(session.appId, responseId, change.input);
        return updated;
      })
      .immediate();
  }

  /** Removes an input that no response has taken yet. */
  remove(session: AgentSessionKey, request: { inputId: string; expectedRevision: number }): void {
    const { access, inputs, runs } = this.#deps;
    access.assertAvailable();
    const { responseId, status } = inputs.get(session, request.inputId);
    const remove = () => inputs.remove(session, request);
    if (responseId && status === 'pending') runs.cancelQueued(session.appId, responseId, remove);
    else remove();
  }

  retry(session: AgentSessionKey, inputId: string, expectedRevision: number): SessionInput {
    this.#deps.access.assertAvailable();
    return this.#deps.inputs.retry(session, inputId, expectedRevision);
  }

  /** Offers a waiting input to the running response. It is answered on its own if that does not take it. */
  steer(session: AgentSessionKey, inputId: string, expectedRevision: number): void {
    const { access, inputs, runs } = this.#deps;
    access.assertAvailable();
    const { responseId } = inputs.get(session, inputId);
    const turnIntoSteer = (): void => inputs.turnIntoSteer(session, inputId, expectedRevision);
    if (responseId) runs.cancelQueued(session.appId, responseId, turnIntoSteer);
    else turnIntoSteer();
    inputs.dispatch(session, inputId);
  }

  /** Changes the order in which inputs are answered. Returns false if the queue has changed since the given revision. */
  reorder(
    session: AgentSessionKey,
    responseIds: readonly string[],
    expectedQueueRevision: number,
  ): boolean {
    const { queue, queues } = this.#deps;
    if (!queue.reorderQueue(session, responseIds, expectedQueueRevision)) return false;
    queues.saveOrder(session.appId, queue.getQueueState(session).waiting);
    return true;
  }

  /** Gives an input to the running response, or has it answered by a response of its own. */
  async dispatch(
    scope: AgentResponseScope,
    input: SessionInput,
    signal: AbortSignal,
  ): Promise<void> {
    const { access, admission, inputs, queue, onStored } = this.#deps;
    const { activeResponseId } = queue.getQueueState(scope);
    const text = input.mode === 'steer' ? steerTextOf(input) : undefined;
    if (text && activeResponseId) {
      inputs.submitSteer(scope, input, activeResponseId);
      if (await this.#deliverSteer(scope, input, activeResponseId, text)) return;
    }
    const request: CreateRequest = {
      // `assignResponse` ensures that the input gets only one response.
      clientRequestId: `input:${randomUUID()}`,
      input: input.input,
      ...(input.context !== undefined && { context: input.context }),
    };
    await admission.accept(scope, request, {
      assertUsable() {
        access.assertAvailable();
        signal.throwIfAborted();
      },
      onStore: (responseId) => inputs.assignResponse(scope, input, responseId),
      onStored: (responseId) => onStored(scope, responseId),
    });
  }

  /** Returns false if the input waits again, because the response did not take it. */
  async #deliverSteer(
    session: AgentSessionKey,
    steer: SessionInput,
    responseId: string,
    text: string,
  ): Promise<boolean> {
    const { access, inputs, runs, log } = this.#deps;
    const { ended } = access;
    try {
      const result = runs.steer(responseId, steer.inputId, text);
      if (await untilAborted(result, ended)) {
        inputs.confirmSteer(session, steer.inputId);
        return true;
      }
    } catch (error) {
      // What the agent has not read by then is handed over again.
      if (ended.aborted) return true;
      log.warn('Failed to steer a response', { responseId, error: errorMessage(error) });
    }
    return !inputs.restoreUndeliveredSteer(session, steer, responseId);
  }
}

function steerTextOf({ input, context }: SessionInput): string | undefined {
  return context === undefined ? readPlainText(input) : undefined;
}
