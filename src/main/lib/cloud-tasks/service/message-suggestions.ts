import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CloudSessionSnapshot } from '../provider/cloud-session-provider.ts';
import type { TaskRef } from './windows.ts';

/** The last message to a task, and the answer to it. */
export interface LastExchange {
  turnId: string;
  question: string;
  answer: string;
}

export interface SuggestionDeps {
  /** Whether the user wants suggestions. */
  isEnabled: () => boolean;
  /** Asks a model. Returns undefined if no next message is obvious. */
  ask: (owner: string, task: TaskRef, exchange: LastExchange) => Promise<string | undefined>;
}

const log = createCategoryLogger('CloudTasks');
/** Older tasks are opened to be read, and a model costs money. */
const maxAgeMs = 24 * 60 * 60_000;

/** Suggests the next message to tasks that a window shows. A model is asked once for each turn. */
export class MessageSuggestions {
  readonly #deps: SuggestionDeps;
  /** The suggestions by turn, also those that the user did not want. */
  readonly #known = new Map<string, Promise<string | undefined>>();

  constructor(deps: SuggestionDeps) {
    this.#deps = deps;
  }

  /** Never throws. */
  async suggest(owner: string, task: TaskRef, exchange: LastExchange): Promise<string | null> {
    const { isEnabled, ask } = this.#deps;
    if (!isEnabled()) return null;
    const { turnId } = exchange;
    const asked =
      this.#known.get(turnId) ??
      ask(owner, task, exchange).catch((error: unknown) => {
        log.warn('Failed to suggest a message', { error: errorMessage(error) });
        this.#known.delete(turnId);
        return undefined;
      });
    this.#known.set(turnId, asked);
    return (await asked) ?? null;
  }

  dismiss({ turnId }: LastExchange): void {
    this.#known.set(turnId, Promise.resolve(undefined));
  }

  clear(): void {
    this.#known.clear();
  }
}

/** Returns undefined unless the task has completed its answer and waits for the user. */
export function readLastExchange({
  view,
  waiting,
}: CloudSessionSnapshot): LastExchange | undefined {
  const { sendAvailability, projection } = view;
  const [turnId, turn] = [...projection.turns].at(-1) ?? [];
  const isDone = turn?.state === 'completed' && !turn.isCancelled;
  if (turnId === undefined || !isDone || !sendAvailability.canSend || waiting.length > 0)
    return undefined;
  const messages = projection.messages.filter((message) => message.turnId === turnId);
  const { createdAt = 0 } = messages.at(-1) ?? {};
  if (Date.now() - createdAt > maxAgeMs) return undefined;
  const readTexts = (role: 'user' | 'assistant'): string[] =>
    messages
      .filter((message) => message.role === role)
      .flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? part.text : [])));
  const question = readTexts('user').join('\n');
  const answer = readTexts('assistant').at(-1);
  return question && answer ? { turnId, question, answer } : undefined;
}
