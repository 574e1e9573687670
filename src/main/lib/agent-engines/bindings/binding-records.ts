import * as z from 'zod';
import { MODEL_API_PROTOCOLS } from '#shared/profile/schema/execution-modes.ts';

const UNKNOWN_HISTORY_INPUT_DIGEST = 'unknown';

const text = z.string().min(1);

const bindingSchema = z.object({
  version: z.literal(1),
  engineId: z.literal('opencode'),
  generation: z.int().min(1),
  /** Only a "ready" session holds the conversation's history and may be resumed. */
  historyState: z.enum(['pending', 'ready', 'invalidated']),
  inputBudgetTokens: z.int().min(0).optional(),
  nativeSessionId: text,
  hostSessionId: text,
  subChatId: text,
  ownerScopeKey: text,
  /** The absolute path of the engine's database. */
  storageNamespace: text,
  workingDirectory: text,
  executionLocationKey: text,
  historyCompatibilityKey: text,
  /** Identifies the build of the engine. */
  artifactIdentity: text,
  turnHookCompatibilityKey: z.custom<string>().optional(),
  enforceModelOnResume: z.custom<boolean>().optional(),
});

const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);

const candidateSchema = z.object({
  binding: bindingSchema.refine(({ historyState }) => historyState === 'pending'),
  modelId: lenient(z.string()),
  apiProtocol: lenient(z.enum(MODEL_API_PROTOCOLS)),
  tracksHistoryInput: lenient(z.literal(true)),
  /** Describes the history that was handed to the native session. */
  input: lenient(
    z.object({
      digest: z.string().catch(UNKNOWN_HISTORY_INPUT_DIGEST),
      textDigest: lenient(z.string()),
      afterMessageId: lenient(text),
      overflow: lenient(z.literal(true)),
    }),
  ),
});

/** Ties a conversation to one session in the engine's own storage. */
export type EngineSessionBinding = z.infer<typeof bindingSchema>;
/** A native session that has not yet been confirmed to hold the history. */
export type EngineSessionCandidate = z.infer<typeof candidateSchema>;

export interface BindingHistory {
  binding?: EngineSessionBinding;
  candidate?: EngineSessionCandidate;
  modelSwitchOrigin?: unknown;
}

export function parseEngineSessionBinding(value: unknown): EngineSessionBinding | undefined {
  return bindingSchema.safeParse(value).data;
}

export function parseEngineSessionCandidate(value: unknown): EngineSessionCandidate | undefined {
  return candidateSchema.safeParse(value).data;
}

export type AttachmentFacts = Pick<
  EngineSessionBinding,
  | 'inputBudgetTokens'
  | 'artifactIdentity'
  | 'executionLocationKey'
  | 'historyCompatibilityKey'
  | 'turnHookCompatibilityKey'
>;

/** Returns the binding with the current facts. It is the same object if nothing has changed. */
export function refreshAttachedBinding(
  binding: EngineSessionBinding,
  facts: AttachmentFacts,
  enforceModel: boolean,
): EngineSessionBinding {
  const { inputBudgetTokens, artifactIdentity, executionLocationKey } = facts;
  const isSameRuntime =
    artifactIdentity === binding.artifactIdentity &&
    executionLocationKey === binding.executionLocationKey;
  const current = {
    inputBudgetTokens,
    artifactIdentity,
    executionLocationKey,
    historyCompatibilityKey: facts.historyCompatibilityKey,
    turnHookCompatibilityKey:
      facts.turnHookCompatibilityKey ??
      (isSameRuntime ? binding.turnHookCompatibilityKey : undefined),
    enforceModelOnResume: enforceModel || binding.enforceModelOnResume,
  };
  const isUnchanged = Object.entries(current).every(
    ([name, value]) => binding[name as keyof typeof current] === value,
  );
  return isUnchanged ? binding : { ...binding, ...current };
}
