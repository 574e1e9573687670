import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import {
  retryInitialization,
  type RetryNotice,
} from '#main/lib/agent-engines/main-session/initialization.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { findPluginCommandBinding } from '#shared/messages/plugin-references.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { SessionContextBudgetService } from '../context-budget/session-context-budget-service.ts';
import { prepareWorkspace } from '../environment/prepare-workspace.ts';
import type { SessionTranscripts } from '../replay/session-transcripts.ts';
import { resolveProfileDirectories } from '../profile-turns.ts';
import { resolveManualCompactionTurn } from '../sdk-events/manual-compaction.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { buildHistoryReminder } from '../replay/history-reminder.ts';
import { readSessionRecord, updateSessionRecord } from '../turns/session-record.ts';
import type { TurnAnswer } from './turn-answer.ts';
import type { EngineSession, EngineSessionRequest, TurnEngines } from '../turns/turn-engine.ts';
import type { TurnPlugins } from './turn-plugins.ts';

/** Locates the directories that the application creates for a task. They may not exist yet. */
export type AgentWorkspaces = Pick<
  ChatWorkspaces,
  'getChatDirectory' | 'getChatUploadsDirectoryById'
>;

interface Deps {
  engines: Pick<TurnEngines, 'forHarness'>;
  routes: Pick<SessionModelRouteService, 'resolveSessionRoute'>;
  workspaces: AgentWorkspaces;
  contextBudget: Pick<SessionContextBudgetService, 'evaluate'>;
  transcripts: Pick<SessionTranscripts, 'buildMissingHistory'>;
  tracking: Pick<TrackingService, 'track'>;
  plugins?: Pick<TurnPlugins, 'prepare'>;
}

interface OpenRequest extends Pick<EngineSessionRequest, 'onPassiveTurn'> {
  /** The sequence number of the turn's question, if it has one. */
  questionSequence?: number;
  params: TurnInputParams;
  answer: Pick<TurnAnswer, 'stream' | 'log'>;
}

/** Chooses a turn's engine by the harness of its model route, and opens a session on it. */
export class EngineSessions {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async open(
    turn: RunningTurn,
    { params, answer, questionSequence, onPassiveTurn }: OpenRequest,
  ): Promise<{ session: EngineSession; cwd: string; route: ModelExecutionRouteV2 }> {
    const { engines, routes, workspaces, transcripts } = this.#deps;
    const { chatId, subChatId, signal } = turn;
    const { sessionId, ...record } = readSessionRecord(subChatId);
    const cwd = params.cwd || (record.cwd ?? (await this.#createChatDirectory(chatId)));
    const uploads = workspaces.getChatUploadsDirectoryById(chatId);
    const directories = [
      ...record.additionalDirectories,
      ...(params.userSelectedDirectories ?? []),
      ...(params.outputDirectory ? [params.outputDirectory] : []),
      ...(existsSync(uploads) ? [uploads] : []),
      ...(await resolveProfileDirectories(turn)),
    ];
    const route = await retryInitialization(
      () => untilAborted(routes.resolveSessionRoute(subChatId), signal),
      { signal, onRetry: (retry) => this.#reportRetry(subChatId, answer, retry) },
    );
    turn.route = route.route;
    // Throws if the turn asks for a compaction that its engine cannot do.
    resolveManualCompactionTurn({ ...params, harness: route.route.harness });
    const { harness } = route.route;
    const plugins = await this.#deps.plugins?.prepare(turn, harness);
    const history = {
      subChatId,
      beforeSequence: questionSequence,
      requester: turn.policy.requester,
      route: route.route,
      currentUserMessage: params.prompt,
      compileCommand: plugins?.compileCommand,
    };
    const buildHistory = (reader = turn.engineSessionId): string =>
      buildHistoryReminder({ ...history, sessionId: reader }, this.#deps.contextBudget);
    const buildMissingHistory = async (): Promise<string> => {
      if (!sessionId) return '';
      const range = { subChatId, beforeSequence: questionSequence };
      return params.replay?.history ?? transcripts.buildMissingHistory({ sessionId, cwd }, range);
    };
    const session = await engines.forHarness(harness).open({
      turn,
      route,
      sessionId,
      cwd,
      directories,
      plugins,
      commandBinding: findPluginCommandBinding(params.userMessageParts ?? []),
      buildHistory,
      buildMissingHistory,
      onPassiveTurn,
    });
    turn.engineSessionId = session.sessionId;
    if (session.sessionId !== sessionId) {
      updateSessionRecord(subChatId, { sessionId: session.sessionId });
      answer.log.info('SessionId persisted to DB');
    }
    return { session, cwd, route: route.route };
  }

  #reportRetry(subChatId: string, { stream }: OpenRequest['answer'], retry: RetryNotice): void {
    const phase = 'runtime_initialization';
    const errorCategory = 'network';
    stream.broadcastStreamRetry({ ...retry, phase, errorCategory });
    this.#deps.tracking.track({
      event_type: CHAT_EVENTS.TASK_RETRY,
      sub_chat_id: subChatId,
      retry_count: retry.nextAttempt - 1,
      max_retry_count: retry.maxAttempts - 1,
      error_category: errorCategory,
      retry_phase: phase,
      workspace_mode_id: 'general',
      app_mode: AppProfile.appModeId,
    });
  }

  async #createChatDirectory(chatId: string): Promise<string> {
    const directory = this.#deps.workspaces.getChatDirectory(chatId);
    await prepareWorkspace(directory, false, (folder) => mkdir(folder, { recursive: true }));
    return directory;
  }
}
