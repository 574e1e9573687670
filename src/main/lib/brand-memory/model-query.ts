import { runAuxiliaryQuery } from '#main/lib/agent-engines/auxiliary/auxiliary-work.ts';
import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import type { AuxiliaryQuery } from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { practiceModelId } from '#shared/agent-services.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { BrandMemoryDataError, BrandModelAttemptsExhausted, BrandModelMissing } from './errors.ts';

export const MAX_ATTEMPTS = 3;

const callsLeft = new WeakMap<AbortSignal, number>();

/** Lets the model calls with this signal count as those of one generation, which may make only so many. */
export function shareBrandMemoryGeneration(signal: AbortSignal, maxCalls: number): void {
  callsLeft.set(signal, maxCalls);
}

/** Throws "deferred" if the generation has made all the calls that it may make. */
function countCall(signal: AbortSignal): void {
  const left = callsLeft.get(signal) ?? Infinity;
  if (left <= 0) throw new BrandMemoryDataError('deferred');
  callsLeft.set(signal, left - 1);
}

interface QueryOptions {
  /** Limits all attempts together. */
  timeoutMs: number;
  signal?: AbortSignal;
}

/** What one attempt may know, for logs and the model. */
interface AttemptFacts {
  attempt: number;
  maxAttempts: number;
  batchNumber?: number;
  candidateRevision?: number;
}

interface QueryExtra<Options> extends Pick<AttemptFacts, 'batchNumber' | 'candidateRevision'> {
  /** Returns what a repeated attempt does differently. */
  resume?: () => Partial<Options>;
}

/** Returns a function that asks the model up to three times before the deadline. */
export function createBrandModelQuery<Options extends QueryOptions>(
  model: (prompt: string, options: Options, facts: AttemptFacts) => Promise<string>,
  signal: AbortSignal,
  isCurrent: () => boolean = () => true,
) {
  return async (
    prompt: string,
    options: Options,
    { resume, batchNumber, candidateRevision }: QueryExtra<Options> = {},
  ): Promise<string> => {
    const deadline = Date.now() + options.timeoutMs;
    const assertCurrent = (): void => {
      if (signal.aborted || options.signal?.aborted || !isCurrent()) {
        throw new BrandMemoryDataError('cancelled');
      }
      if (Date.now() >= deadline) throw new DOMException('品牌记忆模型调用已超时', 'TimeoutError');
    };
    for (let attempt = 1; ; attempt += 1) {
      assertCurrent();
      countCall(signal);
      const timeoutMs = Math.max(1, deadline - Date.now());
      const attemptOptions = { ...options, ...(attempt > 1 && resume?.()), timeoutMs };
      const facts = { attempt, maxAttempts: MAX_ATTEMPTS, batchNumber, candidateRevision };
      try {
        return await model(prompt, attemptOptions, facts);
      } catch (error) {
        assertCurrent();
        if (error instanceof BrandModelMissing) throw error;
        if (attempt === MAX_ATTEMPTS) throw new BrandModelAttemptsExhausted(error);
      }
    }
  };
}

export type BrandSubtask = Omit<AuxiliaryQuery, 'owner' | 'signal'> & {
  correlationId: string;
  signal: AbortSignal;
};

/** Runs a model call of the brand memory for the identity. It ends with the sign-in and with the application. */
export function createBrandSubtaskRunner(
  client: Pick<UtilityModelClient, 'query' | 'resolveRouteLease'>,
  scope: LocalIdentityScope,
) {
  return {
    async run(request: BrandSubtask): Promise<string> {
      request.signal.throwIfAborted();
      return runWithChatIdentityScope(scope, () =>
        runAuxiliaryQuery(async ({ signal }) => {
          const query: AuxiliaryQuery = {
            ...request,
            owner: { scope, sessionId: request.correlationId },
            signal: AbortSignal.any([request.signal, signal]),
          };
          const { route } = await client.resolveRouteLease(query);
          if (route.modelId === practiceModelId) throw new BrandModelMissing();
          const answer = await client.query(query);
          if (answer.truncated || answer.hasPendingToolCalls) {
            throw new Error('The model did not finish its answer');
          }
          return answer.assistantText;
        }),
      );
    },
  };
}
