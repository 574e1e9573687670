import type { CallToolResult } from '@modelcontextprotocol/server';
import type { PreparedBinding } from '#main/lib/agent-engines/bindings/binding-service.ts';
import type { FieldHashes } from '#main/lib/agent-engines/diagnostics/configuration-change.ts';
import { createEngineContextUsageSnapshot } from '#main/lib/agent-engines/diagnostics/context-usage.ts';
import type { EngineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import type { EngineSession } from '#main/lib/agent-engines/events/engine-session.ts';
import type { RuntimeLease } from '#main/lib/agent-engines/runtime-host/runtime-host.ts';
import type { SessionRoute } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { ContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  RuntimeEventEnvelopeSequencer,
  RuntimeScope,
} from '../projection/runtime-events/envelope.ts';
import type { EngineTools } from './engine-tools.ts';
import type { EngineToolCall } from './tool-server.ts';

/** One conversation's open session on an engine process, with the tools that the host gives it. */
export interface EngineRuntime {
  readonly lease: RuntimeLease;
  readonly scope: RuntimeScope;
  readonly chatId: string;
  readonly identityScope: LocalIdentityScope;
  readonly requester: TurnRequester;
  readonly cwd: string;
  readonly model: SessionRoute;
  /** Digests of the settings that the runtime was launched with. Other settings need a new runtime. */
  readonly settings: FieldHashes;
  readonly toolListDigest: string;
  readonly session: EngineSession;
  readonly tools: EngineTools;
  readonly sequencer: RuntimeEventEnvelopeSequencer;
  readonly binding: PreparedBinding | undefined;
  /** Notes that go out with the next prompt. */
  readonly reminders: string[];
  /** True until the session has received the conversation's earlier messages. */
  needsHistory: boolean;
  /** Set if the next turn should start a new session with a shortened history. */
  checkpointReason?: 'context-pressure';
  contextUsage?: ContextUsageSnapshot;
  /** Set while a turn runs. */
  onToolCall?: (call: EngineToolCall) => Promise<CallToolResult>;
  onBackgroundTaskEnd?: () => void;
  /** Returns false once the engine or its model connection has failed. */
  isUsable(): boolean;
  close(): Promise<void>;
}

/** Remembers how full the context is, for the time in which the engine does not say. */
export function noteContextUsage(
  runtime: EngineRuntime,
  { used, size, timestamp, ...report }: EngineEvent<'UsageUpdate'>,
): void {
  const { route } = runtime.model;
  const snapshot = createEngineContextUsageSnapshot({
    ...report,
    usedTokens: used,
    contextWindow: size,
    model: route.modelId,
    observedAt: timestamp,
  });
  if (snapshot) runtime.contextUsage = { ...snapshot, version: 2, route };
}
