import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { OpenConnection } from '#platform/sandbox-network/open-connection.ts';
import type { FileCatalogue } from '../file-store/file-catalogue.ts';
import type { SessionLog, TaskRunner } from '../sessions/runner.ts';
import type { SessionRecord } from '../sessions/session-record.ts';
import type { TaskModel } from './agent-process.ts';
import { BackgroundTask } from './background-task.ts';
import { removeSocket } from './proxy-socket.ts';
import { TaskError } from './task-error.ts';
import { removeWorkspaceFiles } from './task-files.ts';
import type { TaskConnector, TaskResources } from './task-resources.ts';
import { foldersOf, type TaskFolders } from './task-sandbox.ts';

/** What the agent of a space has in place of a task's system prompt, and besides its connectors. */
export interface SpaceSetup {
  systemPrompt: string;
  connectors: readonly TaskConnector[];
  /** The people who answer the agent's questions. */
  memberIds: readonly string[];
}

export interface TaskRunnerOptions {
  /** The back end's state folder. */
  folder: string;
  /** Holds the built agent program. Without it, no task can run. */
  agentFolder?: string;
  /** Returns the model for the session's user. Throws if there is none that may run the session. */
  selectModel: (session: SessionRecord) => TaskModel;
  /** Finds the skills and connectors that a task's prompts mention. Throws if one cannot work in the background. */
  findResources: (mentions: readonly string[]) => TaskResources;
  /** What every task has, unless it belongs to a space. */
  taskConnectors: readonly TaskConnector[];
  /** Called before each turn. Updates `folders.space` if the session belongs to a space, and returns undefined if not. */
  prepareSpace: (session: SessionRecord, folders: TaskFolders) => SpaceSetup | undefined;
  /** Answers what the session's agent, which holds no key, asks of its model and its connectors. */
  answerRequest: (
    session: SessionRecord,
    setup: { model: TaskModel; resources: TaskResources },
    request: IncomingMessage,
    response: ServerResponse,
  ) => void;
  openCatalogue: (identityId: string) => FileCatalogue;
  /** Connects agents to the hosts that their users have allowed. */
  openConnection?: OpenConnection;
  /** An agent without work ends after this time. The next prompt starts it again. */
  idleMs?: number;
}

/** Runs each task's agent in a sandbox of its own. */
export class SandboxedTaskRunner implements TaskRunner {
  readonly #options: TaskRunnerOptions;
  readonly #tasksFolder: string;
  readonly #tasks = new Map<string, BackgroundTask>();
  #obstacle: Promise<string | undefined> | undefined;

  constructor(options: TaskRunnerOptions) {
    this.#options = options;
    this.#tasksFolder = path.join(options.folder, 'tasks');
  }

  /** Says why no task can run on this computer. Returns undefined if tasks can run. */
  async findObstacle(): Promise<string | undefined> {
    const { agentFolder } = this.#options;
    if (agentFolder === undefined || !existsSync(path.join(agentFolder, 'main.js')))
      return 'The agent program is not installed';
    this.#obstacle ??= findConfinementObstacle();
    const obstacle = await this.#obstacle;
    // The user may install what is missing.
    if (obstacle) this.#obstacle = undefined;
    return obstacle;
  }

  async prompt(
    session: SessionRecord,
    log: SessionLog,
    prompt: Parameters<TaskRunner['prompt']>[2],
  ): Promise<void> {
    let task = this.#tasks.get(session.id);
    if (!task) {
      const folders = foldersOf(this.#tasksFolder, session.id);
      task = new BackgroundTask({ ...this.#options, folders, log, check: () => this.#check() });
      this.#tasks.set(session.id, task);
    }
    await task.run(session, prompt);
  }

  /** Returns the folder of the agent program. */
  async #check(): Promise<string> {
    const { agentFolder } = this.#options;
    const obstacle = await this.findObstacle();
    if (!obstacle && agentFolder !== undefined) return agentFolder;
    throw new TaskError('SANDBOX_UNAVAILABLE', `Tasks cannot run here. ${obstacle}`);
  }

  answer(
    sessionId: string,
    { questionId, answer }: { questionId: string; answer: unknown },
  ): boolean {
    return this.#tasks.get(sessionId)?.answer(questionId, answer) ?? false;
  }

  async confirm(sessionId: string, action: Parameters<TaskRunner['confirm']>[1]): Promise<void> {
    const task = this.#tasks.get(sessionId);
    if (!task) throw new Error('No turn is running.');
    await task.confirm(action);
  }

  async cancel(sessionId: string): Promise<void> {
    await this.#tasks.get(sessionId)?.cancel();
  }

  /** The agent has ended with the earlier process, and the session itself closes its turn. */
  recover({ id }: SessionRecord): void {
    removeSocket(id);
  }

  async remove({ id, identityId }: SessionRecord): Promise<void> {
    await this.#tasks.get(id)?.stop();
    this.#tasks.delete(id);
    await removeWorkspaceFiles(this.#options.openCatalogue(identityId), id);
    const { root } = foldersOf(this.#tasksFolder, id);
    const removal = { recursive: true, force: true, maxRetries: 3 };
    await rm(root, removal).catch(async () => {
      // Some programs protect their caches from changes.
      await promisify(execFile)('/bin/chmod', ['-R', 'u+rwX', root]);
      await rm(root, removal);
    });
  }

  /** The running turns. One that waits for its user counts as running. Each promise resolves at the end. */
  get turns(): Promise<void>[] {
    return Array.from(this.#tasks.values()).flatMap(({ turn }) => turn ?? []);
  }

  async dispose(): Promise<void> {
    await Promise.all(Array.from(this.#tasks.values(), (task) => task.stop()));
  }
}
