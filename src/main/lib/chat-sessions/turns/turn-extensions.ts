import type { StartGate } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { HookFactoryOutput } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import type { PluginSet } from '#platform/agent-sdk/options.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { StreamStartUserMessage } from '#shared/chat-session/window-events.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ArtifactMetricsTurn } from '../projection/projector-dependencies.ts';
import { Contributions } from '../contributions.ts';
import { ManagedConversationPolicies } from '../environment/managed-policies.ts';
import type { WorkbenchPackages } from '../environment/policy-environment.ts';
import type { DeskSessionHost } from '../environment/session-reminders.ts';
import type { MentionHook, TurnPrepareHook } from '../environment/turn-prepare.ts';
import type { RunningTurn } from './running-turn.ts';

export type TurnOperation =
  | 'submit-message'
  | 'start-queued-message'
  | 'edit-queue'
  | 'runtime-control';

/** Refuses an operation on a conversation by throwing. */
export type TurnOperationGuard = (operation: TurnOperation, subChatId: string) => void;

/** Returns the policy with a feature's changes applied. If it throws, the turn fails. */
export type TurnPolicyContributor = (
  policy: TurnPolicy,
  turn: Pick<RunningTurn, 'chatId' | 'subChatId' | 'source' | 'callerContext' | 'ownerRunId'>,
) => TurnPolicy | Promise<TurnPolicy>;

/**
 * Acquires something for the length of a turn, once its policy is known. If it throws, the turn fails. `params` is
 * undefined for a turn that the agent's own output has started.
 */
export type TurnScope = (
  turn: RunningTurn,
  params?: TurnInputParams,
) => AsyncDispose | Promise<AsyncDispose>;

export interface AgentSession {
  chatId: string;
  subChatId: string;
  cwd: string;
  /** The policy of every turn that this agent runs. */
  policy: TurnPolicy;
  /** Aborts when the agent's runtime has closed or has failed to start. */
  closed: AbortSignal;
  /** Returns undefined between turns. */
  getRunningTurn: () => RunningTurn | undefined;
}

export type PluginLoader = () => Promise<PluginSet>;

/** Called once per agent session. The loader that it returns runs at the start and on every plugin reload. */
export type PluginContributor = (session: AgentSession) => PluginLoader;

/** Called once per agent session. The hooks run before those of the user and the organisation, which so see the final input. */
export type SessionHooks = (session: AgentSession) => HookFactoryOutput;

/** Follows the session events of every turn. Its errors are logged and do not affect the turn. */
export interface TurnConsumer {
  onSegmentStart?(turn: RunningTurn, userMessages: StreamStartUserMessage[]): void;
  onEvent?(turn: RunningTurn, event: SessionEvent): void;
}

/** The points at which features take part in turns. */
export class TurnExtensions {
  readonly guards = new Contributions<TurnOperationGuard>();
  /** Each acceptor sees every accepted input and returns the input to run. */
  readonly inputAcceptors = new Contributions<(params: TurnInputParams) => TurnInputParams>();
  /** A gate holds a queued input, and those behind it. Call `operationControlChanged` when it opens. */
  readonly startGates = new Contributions<StartGate>();
  readonly policies = new Contributions<TurnPolicyContributor>();
  readonly scopes = new Contributions<TurnScope>();
  /** Each observer learns of the link cards that turns store. It must not throw. */
  readonly artifactCardObservers = new Contributions<
    (
      subChatId: string,
      ...card: Parameters<ArtifactMetricsTurn['observeOnlineArtifactCard']>
    ) => void
  >();
  readonly prepareHooks = new Contributions<TurnPrepareHook>();
  readonly mentionHooks = new Contributions<MentionHook>();
  readonly managedPolicies = new ManagedConversationPolicies();
  /** Only the first registration of each of these two counts. */
  readonly workbenchPackages = new Contributions<WorkbenchPackages>();
  readonly deskSessionHosts = new Contributions<DeskSessionHost>();
  readonly plugins = new Contributions<PluginContributor>();
  readonly sessionHooks = new Contributions<SessionHooks>();
  readonly consumers = new Contributions<TurnConsumer>();

  readonly canStartQueuedSessionTurn: StartGate = (params) =>
    this.startGates.all.every((canStart) => canStart(params));

  assertAllowed(operation: TurnOperation, subChatId: string): void {
    for (const guard of this.guards.all) guard(operation, subChatId);
  }
}
