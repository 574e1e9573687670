import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import {
  retryInitialization,
  type RetryNotice,
} from '#main/lib/agent-engines/main-session/initialization.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { MainSessionStart } from '#main/lib/agent-engines/main-session/open-runtime.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorCode } from '#shared/errors.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { AgentOptions, AgentSession } from './agent-options.ts';
import { readSessionRecord, updateSessionRecord } from './session-record.ts';

interface Deps {
  runtimes: Pick<
    MainSessionRuntimes,
    | 'startMainSessionQueryRuntime'
    | 'getReusableMainSessionQueryRuntime'
    | 'setMainSessionSelectedModel'
    | 'addMainSessionDirectories'
  >;
  routes: Pick<SessionModelRouteService, 'resolveSessionRoute'>;
  buildAgentOptions: (session: AgentSession) => AgentOptions;
  getRunningTurn: (subChatId: string) => RunningTurn | undefined;
  workspaces: AgentWorkspaces;
}

/** The directories that the application makes for chats; they need not exist yet. */
export type AgentWorkspaces = Pick<
  ChatWorkspaces,
  'getChatDirectory' | 'getChatUploadsDirectoryById'
>;

interface Wish {
  /** Empty for the directory of the conversation. */
  cwd: string;
  directories: readonly string[];
  /** For an agent that does not remember the conversation. */
  buildHistory: () => string;
  /** The network is to blame, and it is about to be tried again. */
  onRetry: (notice: RetryNotice) => void;
}

/** Has the agent of a conversation ready when its turn begins. */
export class MainSessionAgents {
  readonly #deps: Deps;
  readonly #openDirectories = new WeakMap<QueryRuntime, Set<string>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async open(turn: RunningTurn, wish: Wish): Promise<QueryRuntime> {
    const { runtimes, routes, workspaces } = this.#deps;
    const { subChatId } = turn;
    const record = readSessionRecord(subChatId);
    const { sessionId } = record;
    const cwd = wish.cwd || (record.cwd ?? (await this.#makeChatDirectory(turn.chatId)));
    const directories = [...record.additionalDirectories, ...wish.directories];
    const uploads = workspaces.getChatUploadsDirectoryById(turn.chatId);
    if (existsSync(uploads)) directories.push(uploads);
    const { signal } = turn;
    const model = await retryInitialization(
      () => untilAborted(routes.resolveSessionRoute(subChatId), signal),
      { signal, onRetry: wish.onRetry },
    );

    const open = sessionId
      ? runtimes.getReusableMainSessionQueryRuntime(subChatId, sessionId)
      : undefined;
    if (open?.cwd === cwd) {
      runtimes.setMainSessionSelectedModel(subChatId, model);
      await this.#addDirectories(open, directories);
      return open;
    }
    const runtime = await this.#start(sessionId, wish, {
      subChatId,
      cwd,
      additionalDirectories: directories,
      model,
      agent: this.#deps.buildAgentOptions({
        chatId: turn.chatId,
        subChatId,
        cwd,
        getRunningTurn: () => this.#deps.getRunningTurn(subChatId),
      }),
      signal,
    });
    this.#openDirectories.set(runtime, new Set(directories));
    if (runtime.sessionId !== sessionId) {
      updateSessionRecord(subChatId, { sessionId: runtime.sessionId });
    }
    return runtime;
  }

  async #start(
    sessionId: string | null,
    { buildHistory }: Wish,
    start: Omit<MainSessionStart, 'sessionId' | 'resume'>,
  ): Promise<QueryRuntime> {
    const { runtimes } = this.#deps;
    if (sessionId) {
      try {
        return await runtimes.startMainSessionQueryRuntime({ ...start, sessionId, resume: true });
      } catch (error) {
        if (errorCode(error) !== 'AGENT_SESSION_EXPIRED') throw error;
      }
    }
    const fresh = { ...start, sessionId: randomUUID(), resume: false };
    const runtime = await runtimes.startMainSessionQueryRuntime(fresh);
    const history = buildHistory();
    if (history) runtime.addReminder(history);
    return runtime;
  }

  async #addDirectories(runtime: QueryRuntime, directories: readonly string[]): Promise<void> {
    const known = this.#openDirectories.get(runtime) ?? new Set();
    const added = directories.filter((directory) => !known.has(directory));
    if (added.length === 0) return;
    await this.#deps.runtimes.addMainSessionDirectories(runtime.subChatId, added);
    this.#openDirectories.set(runtime, new Set([...known, ...added]));
  }

  async #makeChatDirectory(chatId: string): Promise<string> {
    const directory = this.#deps.workspaces.getChatDirectory(chatId);
    await mkdir(directory, { recursive: true });
    return directory;
  }
}
