import { createHash } from 'node:crypto';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { ChatSessionService } from '#main/lib/chat-sessions/turns/chat-session-service.ts';
import type { TurnSubmitter } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { setWorkspaceModeId } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { delay } from '#shared/async/abort.ts';
import { cutText } from '#shared/cut-text.ts';
import { canonicalJson } from '#shared/json.ts';
import { DesktopControlError } from '../desktop-control-error.ts';
import { type DesktopTask, type DesktopTaskView, isTerminal } from './desktop-task.ts';
import { DesktopTaskRuntime, type TaskRequest } from './desktop-task-runtime.ts';
import {
  requireSession,
  resolveControlWorkspaceMode,
  resolveDesktopLocalProject,
  resolveDesktopWorkingDirectories,
  type WorkspaceModes,
} from './session-resolution.ts';

interface Deps {
  creation: Pick<ChatCreation, 'createChat'>;
  submitter: TurnSubmitter;
  sessions: Pick<ChatSessionService, 'getRunningTurn'>;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  /** Returns the questions and approvals that wait for the user. */
  listPendingActions: (sessionId: string) => unknown[];
  /** Returns the key of the signed-in identity, or an empty text. */
  getIdentityKey: () => string;
  workspaceModes: () => WorkspaceModes | undefined;
}

interface StartTaskInput {
  /** Makes a repeated request start only one task. */
  request_id: string;
  prompt: string;
  /** Continues this session. Without it, the task gets a new one. */
  session_id?: string | undefined;
  local_project_id?: string | undefined;
  project_name?: string | undefined;
  working_directories?: string[] | undefined;
  workspace_mode_id?: string | undefined;
}

interface PreparedSession {
  sessionId: string;
  /** The directories besides the working directory. */
  directories: string[];
}

const maxNameLength = 60;
const pollIntervalMs = 250;

/** Runs tasks for other programs of the user, in the sessions that the user sees. */
export class DesktopTasks {
  readonly #deps: Deps;
  readonly #runtime: DesktopTaskRuntime;
  readonly #disposed = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
    const { sessions, turnEvents } = deps;
    this.#runtime = new DesktopTaskRuntime({
      running: (sessionId) => sessions.getRunningTurn(sessionId),
      identity: deps.getIdentityKey,
      session: (sessionId) => void requireSession(sessionId),
      actions: deps.listPendingActions,
      prepare: async (sessionId, request, taskId) => this.#prepareTurn(sessionId, request, taskId),
      subscribe: (listener) => turnEvents.subscribe(listener, { userMessages: false }),
    });
  }

  dispose(): void {
    this.#disposed.abort();
    this.#runtime.dispose();
  }

  /** Starts a task and returns without waiting for its end. */
  async start(input: StartTaskInput): Promise<DesktopTaskView> {
    const scope = requireChatIdentityScope();
    const assertCurrent = (): void => {
      this.#disposed.signal.throwIfAborted();
      assertLocalIdentityScope(scope);
    };
    const { request_id: taskId, prompt } = input;
    const fingerprint = createHash('sha256').update(canonicalJson(input)).digest('hex');
    const task = await this.#runtime.startOnce(taskId, fingerprint, async () => {
      const { sessionId, directories } = await this.#prepareSession(input, assertCurrent);
      this.#runtime.reserve(sessionId);
      const request: TaskRequest = { prompt, userSelectedDirectories: directories };
      const { identityKey } = scope;
      return this.#runtime.prepareTask(
        sessionId,
        request,
        taskId,
        identityKey,
        fingerprint,
        assertCurrent,
      );
    });
    return this.#runtime.view(task);
  }

  /** Describes a task, at the latest when it has ended or waits for the user, or when the time is up. */
  async read(taskId: string, waitSeconds: number, signal: AbortSignal): Promise<DesktopTaskView> {
    const deadline = Date.now() + waitSeconds * 1000;
    for (;;) {
      const view = this.#runtime.view(this.#runtime.get(taskId));
      const isSettled = view.terminal || view.status === 'waiting_for_input';
      if (isSettled || Date.now() >= deadline) return view;
      await delay(pollIntervalMs, signal);
    }
  }

  /** Returns the events after a sequence number. Those that the log has dropped leave a gap. */
  readEvents(taskId: string, after: number, limit: number) {
    const task: DesktopTask = this.#runtime.get(taskId);
    const later = task.events.filter(({ sequence }) => sequence > after);
    const events = later.slice(0, limit);
    return {
      task_id: taskId,
      terminal: isTerminal(task),
      events,
      more: later.length > events.length,
    };
  }

  async #prepareSession(
    input: StartTaskInput,
    assertCurrent: () => void,
  ): Promise<PreparedSession> {
    const { session_id: sessionId, workspace_mode_id: modeId, prompt } = input;
    const named = [input.local_project_id, input.project_name, input.working_directories, modeId];
    if (sessionId) {
      if (named.some((value) => value !== undefined)) {
        const message = 'A session has its own project, directories and mode';
        throw new DesktopControlError('INVALID_INPUT', message);
      }
      requireSession(sessionId);
      return { sessionId, directories: [] };
    }
    const mode = modeId && resolveControlWorkspaceMode(modeId, this.#deps.workspaceModes());
    const { localProjectId, directories } = await resolvePlace(input, assertCurrent);
    assertCurrent();
    const [cwd, ...others] = directories;
    const name = cutText(prompt.replaceAll(/\s+/g, ' ').trim(), maxNameLength);
    const { subChatId } = await this.#deps.creation.createChat(
      { name, prompt, localProjectId, cwd },
      { checkBeforeInsert: assertCurrent },
    );
    if (mode) setWorkspaceModeId({ subChatId, workspaceModeId: mode });
    return { sessionId: subChatId, directories: others };
  }

  #prepareTurn(sessionId: string, request: TaskRequest, taskId: string): () => Promise<unknown> {
    const { subChat } = requireSession(sessionId);
    return async () => {
      const { outcome } = await this.#deps.submitter.submit({
        ...request,
        chatId: subChat.chatId,
        subChatId: sessionId,
        source: 'mcp',
        whenBusy: 'reject',
        callerContext: { desktopTaskId: taskId },
      });
      return outcome;
    };
  }
}

async function resolvePlace(
  input: StartTaskInput,
  assertCurrent: () => void,
): Promise<{ localProjectId?: string; directories: string[] }> {
  const {
    local_project_id: localProjectId,
    project_name: projectName,
    working_directories: workingDirectories = [],
  } = input;
  if (!localProjectId && !projectName) {
    return { directories: await resolveDesktopWorkingDirectories(workingDirectories) };
  }
  const request = { localProjectId, projectName, workingDirectories };
  const scope = requireChatIdentityScope();
  const { id, directories } = await resolveDesktopLocalProject(request, scope, assertCurrent);
  return { localProjectId: id, directories };
}
