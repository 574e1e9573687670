import type * as z from 'zod';
import { updateMessageMetadata } from '#main/lib/data/messages/message-writes.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import {
  type AnswerFeedbackForm,
  answerFeedbackFormSchema,
  type AnswerFeedbackPatch,
  answerFeedbackPath,
  type AnswerFeedbackView,
  answerFeedbackViewSchema,
} from '#shared/diagnostics/answer-feedback.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  assertFeedbackIdentityAccess,
  readFeedbackForkParent,
  readFeedbackMessageMetadata,
  readHistoricalCandidate,
} from '../timeline/chat-context.ts';
import {
  getInterruptionTargets,
  type InterruptionTargets,
} from '../timeline/interruption-targets.ts';
import { getNativeFeedback, type NativeFeedback } from '../timeline/native-feedback.ts';

const timeoutMs = 15_000;

interface AnswerReference {
  chatId: string;
  subChatId: string;
  messageId: string;
}

/** The ids by which the service knows an answer. */
interface Target {
  sessionId: string;
  turnId: string;
}

/** An answer on this computer, or one of a task that runs elsewhere. With `artifact`, only a file or link that it has made. */
export type FeedbackSubject = (AnswerReference | Target) & { artifact?: string };

interface Deps {
  native: Pick<NativeFeedback, 'captureNativeHistoricalFeedbackContext'>;
  interruptions: Pick<InterruptionTargets, 'resolveNativeInterruptionTarget'>;
  fetch: (url: string, init: RequestInit) => Promise<Response>;
}

type WriteResult = { isSaved: boolean; view: AnswerFeedbackView };

/** Reads and writes what the user thinks of an answer. */
export class AnswerFeedback {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null for an answer on which no feedback can be given. */
  async read(answer: FeedbackSubject, signal?: AbortSignal): Promise<AnswerFeedbackView | null> {
    const target = await this.#findTarget(answer);
    if (!target) return null;
    const path = toPath(target, answer);
    return parseReply(await this.#request(answer, path, { signal }), answerFeedbackViewSchema);
  }

  /** Changes the opinion. If it was changed elsewhere meanwhile, the result holds that one and nothing is saved. */
  async write(
    answer: FeedbackSubject,
    patch: AnswerFeedbackPatch,
    signal?: AbortSignal,
  ): Promise<WriteResult> {
    const target = await this.#findTarget(answer);
    if (!target) throw new CodedError('ANSWER_FEEDBACK_UNAVAILABLE');
    const response = await this.#request(answer, toPath(target, answer), {
      method: 'PATCH',
      body: JSON.stringify(patch),
      signal,
    });
    const isSaved = response.status !== 409;
    const view = await parseReply(response, answerFeedbackViewSchema, [409]);
    if (isSaved && 'messageId' in answer) rememberTarget(answer, target);
    return { isSaved, view };
  }

  async readForm(answer: FeedbackSubject, signal?: AbortSignal): Promise<AnswerFeedbackForm> {
    return parseReply(await this.#request(answer, '/form', { signal }), answerFeedbackFormSchema);
  }

  async #findTarget(answer: FeedbackSubject): Promise<Target | null> {
    if ('turnId' in answer) return answer;
    const metadata = readFeedbackMessageMetadata(answer);
    const { feedbackReportedTarget: known, forkFeedbackSourceMessageId: sourceId } = metadata ?? {};
    if (
      isRecord(known) &&
      typeof known.sessionId === 'string' &&
      typeof known.turnId === 'string'
    ) {
      return { sessionId: known.sessionId, turnId: known.turnId };
    }
    if (typeof sourceId === 'string') {
      // A copied answer shares the opinion of its original.
      const source = readFeedbackForkParent(answer);
      return source && this.#findTarget({ ...source, messageId: sourceId });
    }
    // The answers of this run count as well, once they are complete. The times of messages are whole seconds.
    const candidate = readHistoricalCandidate(answer, Date.now() + 1000);
    if (candidate) return candidate;
    const { subChatId, messageId } = answer;
    const cut = await this.#deps.interruptions.resolveNativeInterruptionTarget(subChatId);
    return cut?.messageId === messageId ? cut : null;
  }

  async #request(
    answer: FeedbackSubject,
    path: string,
    { signal, ...init }: RequestInit,
  ): Promise<Response> {
    const { native, fetch } = this.#deps;
    const context = await native.captureNativeHistoricalFeedbackContext(() => {
      signal?.throwIfAborted();
      if ('messageId' in answer) assertFeedbackIdentityAccess(answer);
    });
    try {
      const signals = [context.signal, AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])];
      const response = await fetch(new URL(answerFeedbackPath + path, context.apiBaseUrl).href, {
        ...init,
        headers: { ...context.headers, 'Content-Type': 'application/json' },
        signal: AbortSignal.any(signals),
      });
      context.assertCurrent();
      return response;
    } finally {
      context.release();
    }
  }
}

/** The service learns no file names: it knows an artifact by its hash. */
function toPath({ sessionId, turnId }: Target, { artifact }: FeedbackSubject): string {
  const path = `/${sessionId}/${turnId}`;
  return artifact === undefined ? path : `${path}/${sha256Hex(artifact)}`;
}

async function parseReply<Value>(
  response: Response,
  schema: z.ZodType<Value>,
  accepted: readonly number[] = [],
): Promise<Value> {
  const { status } = response;
  const { data } = schema.safeParse(await response.json().catch(() => undefined));
  if ((response.ok || accepted.includes(status)) && data !== undefined) return data;
  throw new CodedError('ANSWER_FEEDBACK_FAILED', { details: { status } });
}

/** Stores the target with the answer, which has none of its own once it was reported. */
function rememberTarget(answer: AnswerReference, { sessionId, turnId }: Target): void {
  const metadata = readFeedbackMessageMetadata(answer);
  if (!metadata || metadata.feedbackReportedTarget) return;
  const { subChatId, messageId } = answer;
  const feedbackReportedTarget = { sessionId, turnId };
  updateMessageMetadata({
    subChatId,
    messageId,
    metadata: { ...metadata, feedbackReportedTarget },
  });
}

const answerFeedback = new LazyService(
  () =>
    new AnswerFeedback({
      native: getNativeFeedback(),
      interruptions: getInterruptionTargets(),
      fetch: (url, init) => getNetworkRuntime().getFetch()(url, init),
    }),
);

export const getAnswerFeedback = answerFeedback.get;
