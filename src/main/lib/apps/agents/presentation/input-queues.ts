import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { textInput } from '../owner/run-input.ts';
import type { AgentInputItem } from '../response-model.ts';
import { InputQueueEditor, type InputQueueItem } from '../responses/input-queue-editor.ts';
import type { AgentResponseService } from '../responses/response-service.ts';
import type { AgentSessionKey } from '../responses/session-queue.ts';
import type { SessionHostBindings } from '../sessions/tasks/session-bindings.ts';

interface Deps {
  readonly editor: Pick<InputQueueEditor, 'bind'>;
  /** Returns the session of an application's own agent that runs in a conversation. */
  readonly findSession: (subChatId: string) => AgentSessionKey | undefined;
  /** Throws while the application cannot be used. */
  readonly assertUsable: (appId: string) => void;
}

/** A request of an application that waits for its agent, as a window shows it. */
interface WaitingInput extends Pick<
  InputQueueItem,
  'inputId' | 'revision' | 'deliveryState' | 'allowedActions'
> {
  readonly text: string;
  readonly error?: string;
}

interface WaitingInputs {
  /** Names this window's view of the queue for its changes. When the view ends, only begun corrections hold inputs back. */
  readonly bindingId: string;
  readonly revision: number;
  readonly paused: boolean;
  readonly items: readonly WaitingInput[];
}

const input = z.object({ inputId: z.string().min(1).max(256) });
const shownInput = input.extend({ expectedRevision: z.int().min(1) });

export const inputQueueChangeSchema = z.discriminatedUnion('action', [
  z.object({ action: z.enum(['pause', 'resume']) }),
  input.extend({ action: z.enum(['beginEdit', 'cancelEdit']) }),
  shownInput.extend({ action: z.enum(['remove', 'sendNow', 'steer']) }),
  shownInput.extend({ action: z.literal('update'), text: z.string().trim().min(1).max(1_000_000) }),
  z.object({
    action: z.literal('reorder'),
    orderedInputIds: z.array(z.string()).max(1000),
    expectedQueueRevision: z.int(),
  }),
]);

type Queue = ReturnType<InputQueueEditor['bind']>;

/** Lets the user see and change what applications have asked of their agents and what still waits. */
export class AgentInputQueues {
  readonly #deps: Deps;
  readonly #bound = new Map<string, Queue>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Yields what waits in a conversation, and again when that changes. Ends at once for any other conversation. */
  async *watch(subChatId: string, signal?: AbortSignal): AsyncGenerator<WaitingInputs, void> {
    const { editor, findSession, assertUsable } = this.#deps;
    const session = findSession(subChatId);
    if (!session) return;
    const assertActive = (): void => assertUsable(session.appId);
    const queue = editor.bind({ session, assertActive, assertAcceptsInput: assertActive });
    const bindingId = randomUUID();
    const read = (): WaitingInputs => {
      const { revision, paused, items } = queue.read();
      return { bindingId, revision, paused, items: items.map(describe) };
    };
    const changes = eventStream<void>(queue.subscribe, signal);
    this.#bound.set(bindingId, queue);
    try {
      yield read();
      for await (const _change of changes) yield read();
    } finally {
      this.#bound.delete(bindingId);
      queue.releaseBinding(bindingId);
    }
  }

  async change(bindingId: string, change: z.infer<typeof inputQueueChangeSchema>): Promise<void> {
    const queue = this.#bound.get(bindingId);
    if (!queue) throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The queue is not shown');
    switch (change.action) {
      case 'update': {
        const shown = queue.read().items.find(({ inputId }) => inputId === change.inputId);
        const next = withText(shown?.input ?? [], change.text);
        queue.update(bindingId, { ...change, input: next });
        return;
      }
      case 'beginEdit':
      case 'cancelEdit':
      case 'remove':
        queue[change.action](bindingId, change as never);
        return;
      case 'sendNow':
      case 'steer':
        await queue[change.action](change);
        return;
      case 'reorder':
        queue.reorder(change);
        return;
      case 'pause':
      case 'resume':
        queue[change.action]();
    }
  }
}

/** Returns the queues of all conversations in which the own agents of applications answer. */
export function createInputQueues({
  responses,
  bindings,
  isInstalled,
}: {
  readonly responses: AgentResponseService;
  readonly bindings: Pick<SessionHostBindings, 'fromNative'>;
  readonly isInstalled: (appId: string) => boolean;
}): AgentInputQueues {
  return new AgentInputQueues({
    editor: new InputQueueEditor(responses),
    findSession(subChatId) {
      const { kind, appId, sessionId: appSessionId } = bindings.fromNative(subChatId) ?? {};
      // The requests in a task that an application has opened wait in the task's own queue.
      if (kind !== 'agentDock' || appId === undefined) return undefined;
      return { appId, appSessionId: appSessionId! };
    },
    assertUsable(appId) {
      if (isInstalled(appId)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application is not available');
    },
  });
}

function describe({ input: items, error, ...item }: InputQueueItem): WaitingInput {
  const { inputId, revision, deliveryState, allowedActions } = item;
  const text = items
    .flatMap((each) => (each.type === 'message' ? each.content : []))
    .flatMap((part) => (part.type === 'input_text' ? [part.text] : []))
    .join('\n\n');
  const failure = error && { error: error.message };
  return { inputId, revision, deliveryState, allowedActions, text, ...failure };
}

/** Replaces the texts of an input, and keeps its attachments. */
function withText(items: readonly AgentInputItem[], text: string): AgentInputItem[] {
  const others = items.flatMap((item): AgentInputItem[] => {
    if (item.type !== 'message') return [item];
    const content = item.content.filter(({ type }) => type !== 'input_text');
    return content.length > 0 ? [{ ...item, content }] : [];
  });
  return [textInput(text), ...others];
}
