import { randomUUID } from 'node:crypto';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentInputItem } from '../response-model.ts';
import type { AgentResponseService } from './response-service.ts';
import type { SessionInput } from './session-input-rows.ts';
import {
  type AgentSessionKey,
  isSameAgentSession,
  type QueueState,
  type SessionQueue,
} from './session-queue.ts';

/** A view that shows a session, with the checks that it is still allowed to. */
export interface QueueBinding {
  readonly session: AgentSessionKey;
  readonly assertActive: () => void;
  /** Throws while the session takes no input. */
  readonly assertAcceptsInput: () => void;
}

export interface InputQueueItem extends Pick<SessionInput, 'inputId' | 'input' | 'revision'> {
  readonly responseId?: string;
  readonly deliveryState: 'queued' | 'preparing' | 'failed';
  readonly editing: boolean;
  readonly allowedActions: readonly QueueAction[];
  readonly error?: SessionInput['error'];
}

type QueueAction = 'edit' | 'remove' | 'reorder' | 'sendNow' | 'steer';

export interface InputQueueSnapshot {
  readonly revision: number;
  readonly activeResponseId?: string;
  readonly paused: boolean;
  readonly pauseReason?: string;
  readonly items: readonly InputQueueItem[];
}

interface Edit {
  /** Undefined while no view shows it. */
  readonly bindingId: string | undefined;
  readonly token: string;
  readonly responseId: string;
  readonly session: AgentSessionKey;
}

interface InputRequest {
  readonly inputId: string;
  readonly expectedRevision: number;
}

interface UpdateRequest extends InputRequest {
  readonly input: AgentInputItem[];
}

interface ReorderRequest {
  readonly orderedInputIds: readonly string[];
  readonly expectedQueueRevision: number;
}

const actions: Record<InputQueueItem['deliveryState'], readonly QueueAction[]> = {
  queued: ['edit', 'remove', 'reorder', 'sendNow', 'steer'],
  preparing: ['remove'],
  failed: ['remove', 'sendNow'],
};
/** What is possible only while a response runs, or only while none does. */
const actionsWhileBusy: Partial<Record<QueueAction, boolean>> = { steer: true, sendNow: false };

function conflict(message: string): AgentCapabilityError {
  return new AgentCapabilityError('REVISION_CONFLICT', message);
}

function editedElsewhere(): AgentCapabilityError {
  return conflict('Input is being edited by another binding');
}

/** Lets the views of sessions change what waits to be answered. An input runs only while nobody edits it. */
export class InputQueueEditor {
  readonly #responses: AgentResponseService;
  readonly #queue: SessionQueue;
  readonly #edits = new Map<string, Edit>();

  constructor(responses: AgentResponseService) {
    this.#responses = responses;
    this.#queue = responses.queue;
  }

  /** Returns the queue of a session as one view may use it. */
  bind(binding: QueueBinding) {
    binding.assertActive();
    const { session } = binding;
    // After a restart, the user may open the session before the application asks anything.
    this.#responses.ensureLifecycleLoaded(session.appId);
    return {
      read: () => this.#read(session),
      subscribe: (listener: () => void): Dispose => this.#queue.subscribe(session, listener),
      beginEdit: (bindingId: string, { inputId }: { readonly inputId: string }) =>
        this.#beginEdit(binding, bindingId, inputId),
      update: (bindingId: string, request: UpdateRequest) =>
        this.#update(binding, bindingId, request),
      cancelEdit: (bindingId: string, { inputId }: { readonly inputId: string }) => {
        this.#release(inputId, this.#requireEdit(bindingId, inputId));
        return this.#read(session);
      },
      remove: (bindingId: string, request: InputRequest) =>
        this.#remove(session, bindingId, request),
      reorder: (request: ReorderRequest) => this.#reorder(binding, request),
      sendNow: (request: InputRequest) => this.#sendNow(binding, request),
      steer: (request: InputRequest) => this.#steer(binding, request),
      pause: () => this.#queue.pause(session, 'user_pause'),
      resume: () => this.#queue.resume(session),
      /** Stops the running response as well. */
      stopAndPause: () => {
        this.#queue.pause(session, 'user_stop');
        return this.#responses.stopActive(session);
      },
      /** Ends the edits of a view that is gone, so that what it held can run. Another view can continue those that are kept. */
      releaseBinding: (bindingId: string) => {
        for (const [inputId, edit] of Array.from(this.#edits)) {
          if (edit.bindingId !== bindingId) continue;
          if (this.#responses.isCorrected(inputId))
            this.#edits.set(inputId, { ...edit, bindingId: undefined });
          else this.#release(inputId, edit);
        }
      },
    };
  }

  #read(session: AgentSessionKey): InputQueueSnapshot {
    const state = this.#queue.getQueueState(session);
    const { waiting, ...queue } = state;
    const place = ({ responseId }: SessionInput): number => {
      const index = waiting.indexOf(responseId ?? '');
      return index === -1 ? waiting.length : index;
    };
    const inputs = this.#responses.inputs.listOpen(session).toSorted((a, b) => place(a) - place(b));
    return { ...queue, items: inputs.map((input) => this.#describe(input, state)) };
  }

  #beginEdit(
    { session, assertAcceptsInput }: QueueBinding,
    bindingId: string,
    inputId: string,
  ): { item: InputQueueItem; editToken: string } {
    assertAcceptsInput();
    const item = this.#requireQueued(session, inputId);
    const current = this.#edits.get(inputId);
    if (current && (current.bindingId ?? bindingId) !== bindingId) throw editedElsewhere();
    if (current) {
      this.#edits.set(inputId, { ...current, bindingId });
      return { item, editToken: current.token };
    }
    const token = randomUUID();
    const { responseId } = item;
    if (!this.#queue.holdQueuedResponse(session, responseId, token)) {
      throw conflict('Queue changed before edit acquisition');
    }
    this.#edits.set(inputId, { bindingId, token, responseId, session });
    this.#queue.notifyQueueChanged(session);
    return { item: this.#find(session, inputId), editToken: token };
  }

  #update(
    { session, assertAcceptsInput }: QueueBinding,
    bindingId: string,
    { inputId, expectedRevision, input }: UpdateRequest,
  ): InputQueueSnapshot {
    assertAcceptsInput();
    const edit = this.#requireEdit(bindingId, inputId);
    this.#requireQueued(session, inputId);
    this.#responses.waiting.update(session, inputId, { expectedRevision, input });
    this.#release(inputId, edit);
    return this.#read(session);
  }

  #remove(session: AgentSessionKey, bindingId: string, request: InputRequest): InputQueueSnapshot {
    const edit = this.#edits.get(request.inputId);
    if (edit && (edit.bindingId ?? bindingId) !== bindingId) throw editedElsewhere();
    this.#responses.waiting.remove(session, request);
    this.#edits.delete(request.inputId);
    return this.#read(session);
  }

  #reorder(
    { session, assertActive }: QueueBinding,
    { orderedInputIds, expectedQueueRevision }: ReorderRequest,
  ): InputQueueSnapshot {
    assertActive();
    const { revision, items } = this.#read(session);
    const queued = items.filter(({ deliveryState }) => deliveryState === 'queued');
    if (revision !== expectedQueueRevision) throw conflict('Queue revision changed');
    const isComplete =
      new Set(orderedInputIds).size === orderedInputIds.length &&
      orderedInputIds.length === queued.length;
    if (!isComplete) throw conflict('Reorder must include every queued input exactly once');
    const responseIds = orderedInputIds.map((inputId) => {
      const responseId = queued.find((item) => item.inputId === inputId)?.responseId;
      if (responseId) return responseId;
      throw conflict('Reorder contains an input outside this queue');
    });
    if (!this.#responses.waiting.reorder(session, responseIds, expectedQueueRevision)) {
      throw conflict('Queue changed before reorder');
    }
    return this.#read(session);
  }

  /** Starts the response to an input before the others. Retries a failed one. */
  async #sendNow(
    { session, assertActive, assertAcceptsInput }: QueueBinding,
    { inputId, expectedRevision }: InputRequest,
  ): Promise<InputQueueSnapshot> {
    const item = this.#find(session, inputId, expectedRevision);
    const isEdited = Array.from(this.#edits.values()).some((edit) =>
      isSameAgentSession(edit.session, session),
    );
    if (this.#queue.getQueueState(session).activeResponseId || isEdited) {
      throw conflict('Queue is busy');
    }
    if (item.deliveryState === 'failed') {
      assertAcceptsInput();
      this.#responses.waiting.retry(session, inputId, expectedRevision);
      await this.#responses.inputs.settle(inputId);
      assertActive();
    }
    const { responseId } = this.#responses.inputs.get(session, inputId);
    // With nothing before it, a retried input has started by itself.
    const hasStarted =
      responseId !== undefined &&
      this.#queue.getQueueState(session).activeResponseId === responseId;
    if (!hasStarted && !(responseId && this.#queue.sendQueuedNow(session, responseId))) {
      throw conflict('Input is no longer available for immediate dispatch');
    }
    return this.#read(session);
  }

  #steer(
    { session, assertAcceptsInput }: QueueBinding,
    { inputId, expectedRevision }: InputRequest,
  ): InputQueueSnapshot {
    assertAcceptsInput();
    this.#requireQueued(session, inputId);
    if (this.#edits.has(inputId)) throw editedElsewhere();
    this.#responses.waiting.steer(session, inputId, expectedRevision);
    return this.#read(session);
  }

  #describe(input: SessionInput, { waiting, activeResponseId }: QueueState): InputQueueItem {
    const { inputId, revision, responseId, error } = input;
    const isQueued = responseId !== undefined && waiting.includes(responseId);
    const isOpen = isQueued ? 'queued' : 'preparing';
    const deliveryState = input.status === 'failed' ? 'failed' : isOpen;
    const isBusy = activeResponseId !== undefined;
    return {
      inputId,
      revision,
      ...(responseId !== undefined && { responseId }),
      input: input.input,
      deliveryState,
      editing: this.#edits.has(inputId),
      allowedActions: actions[deliveryState].filter(
        (action) => (actionsWhileBusy[action] ?? isBusy) === isBusy,
      ),
      ...(error && { error }),
    };
  }

  #find(session: AgentSessionKey, inputId: string, expectedRevision?: number): InputQueueItem {
    const item = this.#read(session).items.find((one) => one.inputId === inputId);
    if (!item) {
      throw new AgentCapabilityError('INPUT_NOT_FOUND', 'Session input was not found', {
        param: 'inputId',
      });
    }
    if (expectedRevision === undefined || item.revision === expectedRevision) return item;
    throw new AgentCapabilityError('REVISION_CONFLICT', 'Session input revision changed');
  }

  #requireQueued(
    session: AgentSessionKey,
    inputId: string,
  ): InputQueueItem & { readonly responseId: string } {
    const item = this.#find(session, inputId);
    const { responseId } = item;
    if (responseId && item.deliveryState === 'queued') return { ...item, responseId };
    const message = 'Only pending inputs can be changed or dispatched';
    throw new AgentCapabilityError('INPUT_NOT_PENDING', message);
  }

  #requireEdit(bindingId: string, inputId: string): Edit {
    const edit = this.#edits.get(inputId);
    if (edit?.bindingId === bindingId) return edit;
    throw editedElsewhere();
  }

  #release(inputId: string, { session, responseId, token }: Edit): void {
    this.#edits.delete(inputId);
    this.#queue.releaseQueuedResponse(session, responseId, token);
  }
}
