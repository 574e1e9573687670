import { featureOrigins } from '#shared/profile/origins.ts';
import type { AssistantTaskPage } from '#shared/spaces/assistant.ts';
import type { CloudScheduler } from '../cloud-scheduler/cloud-scheduler.ts';
import type { Call, Reply, Route } from '../core/call.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { Session } from '../sessions/session-store.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { SpaceService } from '../spaces/space-service.ts';
import type { TaskConnector } from '../task-runner/task-resources.ts';
import { proxyOrigin } from '../task-runner/task-sandbox.ts';
import { AssistantSchedules } from './assistant-schedules.ts';
import { ownerOf } from './assistant-turns.ts';
import {
  AssistantComputerTasks,
  notHandedOver,
  type ComputerTaskOptions,
} from './computer-tasks.ts';

interface Options extends ComputerTaskOptions {
  accounts: Accounts;
  schedules: CloudScheduler;
  sessions: SessionService;
  spaces: Pick<SpaceService, 'store'>;
}

const toolsPath = '/personal-assistant/tasks';

/** Lets personal assistants start background tasks for longer work, and work with the tasks on their users' computers. */
export class AssistantTasks {
  /** Gives an assistant the tools, with the access of its user. */
  readonly connector: TaskConnector = { name: 'tasks', url: proxyOrigin + toolsPath };
  readonly #options: Options;
  readonly #computerTasks: AssistantComputerTasks;

  constructor(options: Options) {
    this.#options = options;
    this.#computerTasks = new AssistantComputerTasks(options);
  }

  /** Answers the assistants, whose requests arrive like those to the hosted connectors. */
  get route(): Route {
    const { accounts } = this.#options;
    return {
      ...accounts.route('POST', toolsPath, ({ identity }, call) => this.#serve(identity.id, call)),
      origins: [featureOrigins.mcp],
    };
  }

  /** Returns the tasks that the identity's assistant has started, newest first. */
  list(identityId: string): AssistantTaskPage {
    const items = this.#find(identityId).map(({ record, status }) => ({
      task_id: record.id,
      session_id: record.id,
      name: record.name,
      status,
      created_at: record.createdAt,
      updated_at: record.updatedAt,
    }));
    return { items, next_cursor: null };
  }

  #find(identityId: string): Session[] {
    return this.#options.sessions.list(identityId).filter(({ record }) => record.isFromAssistant);
  }

  async #serve(identityId: string, { url, headers, body }: Call): Promise<Reply> {
    // Loading the protocol would slow down every start.
    const { answerToolRequest } = await import('./task-tools.ts');
    const { sessions, spaces, findMention } = this.#options;
    const texts = Object.entries(headers).flatMap(([name, value]): [string, string][] =>
      typeof value === 'string' ? [[name, value]] : [],
    );
    const content = new Uint8Array(body);
    const request = new Request(url, { method: 'POST', headers: texts, body: content });
    const answer = await answerToolRequest(request, {
      start: (name, text) => {
        const prompt = [{ type: 'text' as const, text }];
        const origin = { isFromAssistant: true };
        return sessions.create(identityId, crypto.randomUUID(), { name, prompt }, origin)
          .session_id;
      },
      list: () => sessions.list(identityId),
      continue: (id, text) => {
        const { record } = sessions.require(identityId, id);
        if (!record.isFromAssistant && findMention(identityId, id) === undefined)
          throw new Error(notHandedOver);
        sessions.prompt(identityId, id, crypto.randomUUID(), [{ type: 'text', text }]);
      },
      schedules: new AssistantSchedules(this.#options.schedules, identityId, async (action) => {
        // The user answers in the conversation with the assistant.
        const owner = ownerOf(spaces.store.findAssistantSpace(identityId)?.id ?? '');
        await sessions.confirm(owner, sessions.list(owner)[0]?.record.id, action);
      }),
      computer: {
        start: (name, text) => this.#computerTasks.start(identityId, name, text),
        list: () => this.#computerTasks.list(identityId),
        read: (id) => this.#computerTasks.read(identityId, id),
        continue: (id, text) => this.#computerTasks.continue(identityId, id, text),
      },
    });
    return {
      status: answer.status,
      headers: Object.fromEntries(answer.headers),
      body: new Uint8Array(await answer.arrayBuffer()),
    };
  }
}
