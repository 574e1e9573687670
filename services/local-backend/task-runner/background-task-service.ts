import type { IncomingMessage, ServerResponse } from 'node:http';
import {
  backgroundModelChangeSchema,
  backgroundTaskPaths,
  type BackgroundTaskStatus,
} from '#shared/background-tasks.ts';
import { parseJson } from '#shared/json.ts';
import { json, type Route } from '../core/call.ts';
import { FileCatalogue } from '../file-store/file-catalogue.ts';
import { describeModel } from '../models/model-catalogue.ts';
import { type ModelSettings, readModelServer } from '../models/model-server.ts';
import type { SessionRecord } from '../sessions/session-record.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { TaskModel } from './agent-process.ts';
import { BackgroundModels, selectModelHeaders } from './background-models.ts';
import { TaskError } from './background-task.ts';
import { SandboxedTaskRunner, type TaskRunnerOptions } from './task-runner.ts';

interface Options
  extends
    ModelSettings,
    Pick<TaskRunnerOptions, 'folder' | 'agentFolder' | 'openConnection' | 'idleMs'> {
  accounts: Accounts;
  /** Answers a request as if it had come from the application. */
  handle: (request: IncomingMessage, response: ServerResponse) => void;
}

/** Gives background tasks their users' models and files, and tells the application what it can offer. */
export class BackgroundTaskService {
  readonly runner: SandboxedTaskRunner;
  readonly #options: Options;
  readonly #models: BackgroundModels;

  constructor(options: Options) {
    this.#options = options;
    this.#models = new BackgroundModels(options.folder);
    this.runner = new SandboxedTaskRunner({
      ...options,
      openCatalogue: (identityId) => new FileCatalogue(options.folder, identityId),
      selectModel: (session) => this.#selectModel(session),
      answerModel: (session, request, response) => this.#answerModel(session, request, response),
    });
  }

  get routes(): Route[] {
    const { accounts } = this.#options;
    const { status, model } = backgroundTaskPaths;
    return [
      accounts.route('GET', status, async ({ identity }) =>
        json(await this.#describe(identity.id)),
      ),
      accounts.route('PUT', model, async ({ identity }, call) => {
        const { data } = backgroundModelChangeSchema.safeParse(parseJson(call.body.toString()));
        if (!data) return json({ error: 'invalid_request' }, 400);
        this.#models.set(identity.id, data.model);
        return json(await this.#describe(identity.id));
      }),
    ];
  }

  async #describe(identityId: string): Promise<BackgroundTaskStatus> {
    const own = this.#models.find(identityId);
    return {
      obstacle: (await this.runner.findObstacle()) ?? null,
      modelKey: own?.key ?? null,
      isPractice: !own && !readModelServer(this.#options),
    };
  }

  #selectModel({ identityId, schedulerTaskId, thinkingLevel }: SessionRecord): TaskModel {
    if (!this.#findAccess(identityId))
      throw new TaskError('SIGNED_OUT', 'The user has signed out. Sign in to go on with the task.');
    const own = this.#models.find(identityId);
    if (own) {
      const { model: id, format, contextWindow, maxOutputTokens, readsImages } = own;
      const limits = { contextWindow, maxOutputTokens };
      return { id, format, readsImages, reasoningEffort: thinkingLevel, ...limits };
    }
    const server = readModelServer(this.#options);
    if (!server && schedulerTaskId !== undefined)
      throw new TaskError('MODEL_REQUIRED', 'A scheduled task needs a real model. Connect one.');
    const { modelId: id, hasVision: readsImages, ...limits } = describeModel(server);
    return { id, format: 'anthropic', readsImages, reasoningEffort: thinkingLevel, ...limits };
  }

  /** Returns undefined once the user has signed out everywhere. */
  #findAccess(identityId: string): Access | undefined {
    const { accounts } = this.#options;
    const identity = accounts.identities.find(({ id }) => id === identityId);
    const [sessionId] = identity ? accounts.sessionsOf(identity.userId) : [];
    return identity && sessionId !== undefined ? { identity, sessionId } : undefined;
  }

  /** Adds the credentials, which the agent does not have. */
  #answerModel(
    { id, identityId }: SessionRecord,
    request: IncomingMessage,
    response: ServerResponse,
  ): void {
    const { accounts, handle } = this.#options;
    const access = this.#findAccess(identityId);
    const own = this.#models.find(identityId);
    if (!access) response.writeHead(401).end();
    else if (own) void this.#models.forward(own, request, response);
    else if (request.method !== 'POST' || request.url !== '/v1/messages')
      response.writeHead(404).end();
    else {
      const { token } = accounts.issueModelKey(access);
      request.headers = {
        ...selectModelHeaders(request),
        host: 'localhost',
        authorization: `Bearer ${token}`,
        // The usage is shown by session.
        'x-session-id': id,
      };
      handle(request, response);
    }
  }
}
