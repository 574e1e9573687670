import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import {
  type BackgroundModel,
  backgroundModelSchema,
  backgroundTaskPaths,
  type BackgroundTaskStatus,
} from '#shared/background-tasks.ts';
import { CHAT_MODES_PATH, type ChatMode } from '#shared/cloud-sessions/protocol.ts';
import { parseJson } from '#shared/json.ts';
import { PUBLISH_PAGE_TOOL } from '#shared/pages/publish-request.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import type { ConnectorMarket } from '../connector-market/connector-market.ts';
import { json, type Route } from '../core/call.ts';
import { readBody } from '../core/router.ts';
import type { ExtensionMarket } from '../extension-market/extension-market.ts';
import { FileCatalogue } from '../file-store/file-catalogue.ts';
import { describeModel } from '../models/model-catalogue.ts';
import { type ModelServer, type ModelSettings, readModelServer } from '../models/model-server.ts';
import type { PagesService } from '../pages/pages-service.ts';
import type { TaskRunner } from '../sessions/runner.ts';
import type { SessionRecord } from '../sessions/session-record.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { TaskModel } from './agent-process.ts';
import { BackgroundModels, selectModelHeaders } from './background-models.ts';
import { TaskError } from './task-error.ts';
import {
  findTaskResources,
  listMentions,
  type TaskConnector,
  type TaskResources,
} from './task-resources.ts';
import { SandboxedTaskRunner, type TaskRunnerOptions } from './task-runner.ts';
import { foldersOf, proxyOrigin } from './task-sandbox.ts';

interface Options
  extends
    ModelSettings,
    Pick<
      TaskRunnerOptions,
      'folder' | 'agentFolder' | 'openConnection' | 'idleMs' | 'prepareSpace'
    > {
  accounts: Accounts;
  extensions: Pick<ExtensionMarket, 'findPackage'>;
  connectors: Pick<ConnectorMarket, 'find'>;
  pages: Pick<PagesService, 'publish'>;
  /** Answers a request as if it had come from the application. */
  handle: (request: IncomingMessage, response: ServerResponse) => void;
  getSessions: () => Pick<SessionService, 'cancel' | 'listRunning'>;
  /** Another runner does the tasks, so this one's obstacles do not matter. */
  taskRunner?: TaskRunner;
  hasSchedules: (identityId: string) => boolean;
  hasPhones: (identityId: string) => boolean;
}

/** Lets a task publish a page. */
const pagesConnector = {
  name: 'pages',
  url: `${proxyOrigin}/background-tasks/pages`,
} satisfies TaskConnector;
/** A call names a page, and the files stay where they are. */
const maxCallBytes = 1024 * 1024;
const connectedMode = 'connected';
const thinkingLevels = ['low', 'medium', 'high'];
const connectorHeaders = [
  'accept',
  'content-type',
  'last-event-id',
  'mcp-protocol-version',
  'mcp-session-id',
];

/** Gives background tasks their users' models, files and connectors, and tells the application what it can offer. */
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
      findResources: (mentions) => findTaskResources(mentions, options),
      taskConnectors: [pagesConnector],
      answerRequest: (...request) => this.#answerRequest(...request),
    });
  }

  get routes(): Route[] {
    const { accounts, getSessions } = this.#options;
    const { status, models, stop } = backgroundTaskPaths;
    const describe = async ({ identity }: Access) => json(await this.#describe(identity.id));
    return [
      accounts.route('GET', status, describe),
      accounts.route('GET', CHAT_MODES_PATH, ({ identity }) =>
        json({ modes: this.#listModes(identity.id) }),
      ),
      accounts.route('PUT', `${models}/:key`, (access, { params, body }) => {
        const { data } = backgroundModelSchema.safeParse(parseJson(body.toString()));
        if (!data || data.key !== params.key) return json({ error: 'invalid_request' }, 400);
        this.#models.save(access.identity.id, data);
        return describe(access);
      }),
      accounts.route('DELETE', `${models}/:key`, (access, { params }) => {
        this.#models.remove(access.identity.id, params.key ?? '');
        return describe(access);
      }),
      accounts.route('POST', stop, async (access) => {
        const { id: identityId } = access.identity;
        const sessions = getSessions();
        const running = sessions.listRunning(identityId);
        await Promise.all(running.map((id) => sessions.cancel(identityId, id)));
        return describe(access);
      }),
    ];
  }

  /** Throws a `TaskError` if the prompt mentions a skill or connector that tasks cannot use. */
  assertResources(prompt: string): void {
    findTaskResources(listMentions(prompt), this.#options);
  }

  /** Says whether the identity has a model that does real work. */
  hasModel(identityId: string): boolean {
    return this.#listModes(identityId).length > 0;
  }

  /** Says why no turn can run on this computer. Returns undefined if turns can run. */
  async findObstacle(): Promise<string | undefined> {
    return this.#options.taskRunner ? undefined : this.runner.findObstacle();
  }

  async #describe(identityId: string): Promise<BackgroundTaskStatus> {
    const { getSessions, hasSchedules, hasPhones } = this.#options;
    const obstacle = await this.findObstacle();
    const missing = this.hasModel(identityId) ? null : 'no-model';
    return {
      reason: obstacle === undefined ? missing : 'no-sandbox',
      obstacle: obstacle ?? null,
      modelKeys: this.#models.list(identityId).map(({ key }) => key),
      runningTasks: getSessions().listRunning(identityId).length,
      hasSchedules: hasSchedules(identityId),
      hasPhones: hasPhones(identityId),
    };
  }

  #listModes(identityId: string): ChatMode[] {
    const own = this.#models.list(identityId).map(({ key, model, isReasoning }) => ({
      mode: key,
      name: model,
      thinking_levels: isReasoning ? thinkingLevels : [],
    }));
    const server = readModelServer(this.#options);
    const connected = server && {
      mode: connectedMode,
      name: describeModel(server).modelId,
      thinking_levels: thinkingLevels,
    };
    return [...own, ...(connected ? [connected] : [])].map((mode, index) => ({
      ...mode,
      is_default: index === 0,
    }));
  }

  /**
   * Returns the session's model, or the default one if none was chosen. If the chosen one is gone, it returns undefined,
   * because the user has not agreed to send the text elsewhere.
   */
  #findModel(
    session: SessionRecord,
  ): { own: BackgroundModel } | { server: ModelServer | undefined } | undefined {
    const { modeId } = session;
    const models = this.#models.list(actorOf(session));
    const server = readModelServer(this.#options);
    const own = modeId ? models.find(({ key }) => key === modeId) : models[0];
    if (own) return { own };
    return !modeId || (server && modeId === connectedMode) ? { server } : undefined;
  }

  #selectModel(session: SessionRecord): TaskModel {
    const { schedulerTaskId, thinkingLevel } = session;
    if (!this.#findAccess(actorOf(session)))
      throw new TaskError('SIGNED_OUT', 'The user has signed out. Sign in to go on with the task.');
    const found = this.#findModel(session);
    if (!found) throw new TaskError('MODEL_REQUIRED', 'The chosen model is gone. Choose another.');
    if ('own' in found) {
      const { key: ownKey, model: id, format, readsImages } = found.own;
      const { contextWindow, maxOutputTokens } = found.own;
      const reasoningEffort = found.own.isReasoning ? thinkingLevel : undefined;
      return { ownKey, id, format, readsImages, reasoningEffort, contextWindow, maxOutputTokens };
    }
    if (!found.server && schedulerTaskId !== undefined)
      throw new TaskError('MODEL_REQUIRED', 'A scheduled task needs a real model. Connect one.');
    const { modelId: id, hasVision: readsImages, ...limits } = describeModel(found.server);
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
  #answerRequest(
    session: SessionRecord,
    { model: { ownKey }, resources }: { model: TaskModel; resources: TaskResources },
    request: IncomingMessage,
    response: ServerResponse,
  ): void {
    const { accounts, handle } = this.#options;
    const access = this.#findAccess(actorOf(session));
    const address = proxyOrigin + request.url;
    if (!access) {
      response.writeHead(401).end();
      return;
    }
    if (address === pagesConnector.url && resources.connectors.includes(pagesConnector)) {
      void this.#answerPublishing(session, request, response);
      return;
    }
    if (resources.connectors.some((connector) => 'url' in connector && connector.url === address)) {
      request.headers = {
        ...Object.fromEntries(connectorHeaders.map((name) => [name, request.headers[name]])),
        host: new URL(featureOrigins.mcp).host,
        authorization: `Bearer ${accounts.issueAccessToken(access).token}`,
      };
      handle(request, response);
      return;
    }
    // The user may have allowed another model since the turn began, or forbidden this one.
    const own = this.#models.list(actorOf(session)).find(({ key }) => key === ownKey);
    if (own) void this.#models.forward(own, request, response);
    else if (ownKey !== undefined || request.method !== 'POST' || request.url !== '/v1/messages')
      response.writeHead(404).end();
    else {
      request.headers = {
        ...selectModelHeaders(request),
        host: 'localhost',
        authorization: `Bearer ${accounts.issueModelKey(access).token}`,
        // The usage is shown by session.
        'x-session-id': session.id,
      };
      handle(request, response);
    }
  }

  async #answerPublishing(
    { id, identityId }: SessionRecord,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    try {
      // Loading the protocol would slow down every start.
      const { answerPublishingRequest } = await import('../pages/background-publishing.ts');
      const { method = 'GET', headers } = request;
      const texts = Object.entries(headers).flatMap(([name, value]): [string, string][] =>
        typeof value === 'string' ? [[name, value]] : [],
      );
      const body =
        method === 'POST' ? new Uint8Array(await readBody(request, maxCallBytes)) : undefined;
      const answer = await answerPublishingRequest(
        new Request(pagesConnector.url, { method, headers: texts, body }),
        {
          workFolder: foldersOf(path.join(this.#options.folder, 'tasks'), id).work,
          confirm: (page) => this.runner.confirm(id, { title: PUBLISH_PAGE_TOOL, rawInput: page }),
          publish: (page) => this.#options.pages.publish(identityId, id, page),
        },
      );
      response.writeHead(answer.status, Object.fromEntries(answer.headers));
      response.end(new Uint8Array(await answer.arrayBuffer()));
    } catch {
      // The agent has gone, or sent no valid request.
      response.destroy();
    }
  }
}

/** Returns the identity whose model and access the session's turn uses. */
function actorOf({ actorId, identityId }: SessionRecord): string {
  return actorId ?? identityId;
}
