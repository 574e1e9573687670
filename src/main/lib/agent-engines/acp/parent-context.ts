import * as z from 'zod';
import { withDeadline } from '#shared/async/deadline.ts';
import { fieldsOf } from '../events/wire-values.ts';
import type { JsonRpcConnection } from './json-rpc-connection.ts';

const ACP_PARENT_CONTEXT_NAMESPACE = 'nuvikwork/parentContext';
const ACP_PARENT_CONTEXT_RUN = '_nuvikwork/parent_context/run';
const ACP_PARENT_CONTEXT_CANCEL = '_nuvikwork/parent_context/cancel';
const DEFAULT_PARENT_CONTEXT_TIMEOUT_MS = 20_000;
const NUVIK_PROMPT_SUGGESTION_METHOD = '_nuvikwork/prompt_suggestion';
const MAX_PROMPT_SUGGESTION_LENGTH = 200;
const cancelWaitMs = 750;
const profile = 'bounded-no-tools-v1';

/** Says that an engine can run a small job without tools on the context of a finished prompt. */
export interface ParentContextCapability {
  version: 1;
  profile: typeof profile;
  maxModelCalls: 1 | 2;
  maxToolCorrections: 0 | 1;
}

const capabilitySchema = z
  .object({
    version: z.literal(1),
    profiles: z.array(z.unknown()).refine((profiles) => profiles.includes(profile)),
    maxModelCalls: z.literal([1, 2]),
    maxToolCorrections: z.literal([0, 1]),
    inherit: z.object({
      effectiveModel: z.literal(true),
      cacheablePrefix: z.literal(true),
      cacheAffinity: z.literal(true),
    }),
    requestAttribution: z.literal('execution-header-v1'),
  })
  .refine(({ maxModelCalls, maxToolCorrections }) => maxToolCorrections < maxModelCalls);

export function readParentContextCapability(meta: unknown): ParentContextCapability | undefined {
  const declared = capabilitySchema.safeParse(fieldsOf(meta)[ACP_PARENT_CONTEXT_NAMESPACE]).data;
  if (!declared) return undefined;
  const { version, maxModelCalls, maxToolCorrections } = declared;
  return { version, profile, maxModelCalls, maxToolCorrections };
}

const id = z.string().min(1).max(256);
const sourceSchema = z.object({ turnId: id, requestSetId: id, sessionId: id, promptId: id });
const snapshotSchema = z.object({
  version: z.literal(1),
  completedSnapshotRef: id,
  capturedAttribution: sourceSchema.partial({ sessionId: true, promptId: true }).optional(),
});

type PromptSource = z.infer<typeof sourceSchema>;

export type ParentContextSnapshot = Readonly<{
  sessionId: string;
  snapshotRef: string;
  source: Readonly<PromptSource>;
  capability: ParentContextCapability;
}>;

/** Returns the snapshot that a finished prompt left, unless it was captured for another prompt. */
export function readParentContextSnapshot(
  meta: unknown,
  sessionId: string,
  promptSource: unknown,
  capability: ParentContextCapability,
): ParentContextSnapshot | undefined {
  const declared = snapshotSchema.safeParse(fieldsOf(meta)[ACP_PARENT_CONTEXT_NAMESPACE]).data;
  const source = sourceSchema.safeParse(promptSource).data;
  if (!declared || !source) return undefined;
  const captured = Object.entries(declared.capturedAttribution ?? {});
  if (captured.some(([name, value]) => source[name as keyof PromptSource] !== value))
    return undefined;
  const snapshotRef = declared.completedSnapshotRef;
  return Object.freeze({ sessionId, snapshotRef, source: Object.freeze(source), capability });
}

export interface ParentContextRequest {
  snapshot: ParentContextSnapshot;
  instruction: string;
  jobId: string;
  attemptId: string;
  executionId: string;
  timeoutMs?: number;
}

function parentContextRunParams(request: ParentContextRequest) {
  const { snapshot, timeoutMs = DEFAULT_PARENT_CONTEXT_TIMEOUT_MS, ...job } = request;
  const { sessionId, snapshotRef, source } = snapshot;
  const taskType = 'prompt_suggestion';
  return { version: 1, profile, sessionId, snapshotRef, source, ...job, timeoutMs, taskType };
}

interface AuxiliaryExecution {
  sessionId: string;
  cancel?: Promise<void>;
  cancelSettled?: boolean;
  runSettled?: boolean;
}

/** Runs and cancels the parent-context jobs of one session. */
export class ParentContextExecutions {
  readonly #connection: Pick<JsonRpcConnection, 'request'>;
  readonly #auxiliaryExecutions = new Map<string, AuxiliaryExecution>();

  constructor(connection: Pick<JsonRpcConnection, 'request'>) {
    this.#connection = connection;
  }

  /** Returns the text that the job produced. A job that takes too long is cancelled. */
  async run(request: ParentContextRequest): Promise<string> {
    const params = parentContextRunParams(request);
    const { executionId, sessionId, timeoutMs } = params;
    const execution: AuxiliaryExecution = { sessionId };
    this.#auxiliaryExecutions.set(executionId, execution);
    const running = this.#connection.request(ACP_PARENT_CONTEXT_RUN, params).finally(() => {
      execution.runSettled = true;
      if (!execution.cancel || execution.cancelSettled)
        this.#auxiliaryExecutions.delete(executionId);
    });
    try {
      const answer = await withDeadline(timeoutMs + cancelWaitMs, () => running);
      return z.object({ text: z.string() }).parse(answer).text;
    } catch (error) {
      await this.cancel(executionId);
      throw error;
    }
  }

  /** Sends one cancel request for a job, and waits for it only briefly. */
  async cancel(executionId: string): Promise<void> {
    const execution = this.#auxiliaryExecutions.get(executionId);
    if (!execution) return;
    const onSettled = (): void => {
      execution.cancelSettled = true;
      if (execution.runSettled) this.#auxiliaryExecutions.delete(executionId);
    };
    const params = { version: 1, sessionId: execution.sessionId, executionId };
    const cancel = (execution.cancel ??= this.#connection
      .request(ACP_PARENT_CONTEXT_CANCEL, params)
      .then(onSettled, onSettled));
    await withDeadline(cancelWaitMs, () => cancel).catch(() => {});
  }
}

export interface PromptSuggestion {
  suggestion: string;
  sourcePromptId: string;
}

/** Returns the follow-up that an engine suggests for the current prompt, if the notification holds one. */
export function parseNuvikPromptSuggestionNotification(
  method: string,
  params: unknown,
  sessionId: string | undefined,
  promptId: string | undefined,
): PromptSuggestion | undefined {
  if (method !== NUVIK_PROMPT_SUGGESTION_METHOD || !sessionId || !promptId) return undefined;
  const notification = z
    .object({
      v: z.literal(1),
      sessionId: z.literal(sessionId),
      promptId: z.literal(promptId),
      suggestion: z.string().trim().min(1).max(MAX_PROMPT_SUGGESTION_LENGTH),
    })
    .safeParse(params).data;
  return notification && { suggestion: notification.suggestion, sourcePromptId: promptId };
}
