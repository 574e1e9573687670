import {
  ASSISTANT_TASKS_PATH,
  type AssistantProfile,
  createAssistantSchema,
  PERSONAL_ASSISTANT_PATH,
} from '#shared/spaces/assistant.ts';
import { idempotencyKeySchema } from '#shared/cloud-sessions/protocol.ts';
import { isDiskFull } from '#shared/errors.ts';
import type { CloudScheduler } from '../cloud-scheduler/cloud-scheduler.ts';
import { json, type Route } from '../core/call.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import { readBody, refuse } from '../spaces/requests.ts';
import type { SpaceService } from '../spaces/space-service.ts';
import type { TaskConnector } from '../task-runner/task-resources.ts';
import { AssistantTasks } from './assistant-tasks.ts';
import type { ComputerTaskOptions } from './computer-tasks.ts';

interface Options extends ComputerTaskOptions {
  accounts: Accounts;
  sessions: SessionService;
  schedules: CloudScheduler;
  spaces: SpaceService;
  findObstacle: () => Promise<string | undefined>;
}

const schema = `
  CREATE TABLE IF NOT EXISTS assistantProfiles (
    spaceId TEXT PRIMARY KEY REFERENCES spaces ON DELETE CASCADE, userTitle TEXT NOT NULL
  ) WITHOUT ROWID;
`;

/** Creates the assistant of each user, which lives in a space of its own. */
export class PersonalAssistants {
  readonly #options: Options;
  readonly #tasks: AssistantTasks;
  #hasTable = false;

  constructor(options: Options) {
    this.#options = options;
    this.#tasks = new AssistantTasks(options);
  }

  /** Gives an assistant its tools. */
  get connector(): TaskConnector {
    return this.#tasks.connector;
  }

  get routes(): Route[] {
    const { accounts } = this.#options;
    return [
      accounts.route('GET', PERSONAL_ASSISTANT_PATH, async ({ identity }) =>
        json(await this.#describe(identity.id)),
      ),
      accounts.route('POST', PERSONAL_ASSISTANT_PATH, async ({ identity }, call) => {
        const key = idempotencyKeySchema.safeParse(call.headers['idempotency-key']);
        const request = readBody(call, createAssistantSchema);
        const name = toLine(request?.name ?? '');
        if (!request || !key.success || name === '') throw refuse(400, 'invalid_request');
        try {
          this.#create(identity.id, name, toLine(request.user_title));
        } catch (error) {
          throw isDiskFull(error) ? refuse(507, 'storage_full') : error;
        }
        return json(await this.#describe(identity.id));
      }),
      accounts.route('GET', ASSISTANT_TASKS_PATH, ({ identity }) =>
        json(this.#tasks.list(identity.id)),
      ),
      this.#tasks.route,
    ];
  }

  /** Returns how the assistant addresses its user. Returns undefined if it has not been created completely. */
  findUserTitle(spaceId: string): string | undefined {
    const query = 'SELECT userTitle FROM assistantProfiles WHERE spaceId = $spaceId';
    return this.#database.get<{ userTitle: string }>(query, { spaceId })?.userTitle;
  }

  /** An identity has one assistant, so a repeat changes nothing, and goes on with what a killed process has begun. */
  #create(identityId: string, name: string, userTitle: string): void {
    const { id: spaceId } = this.#options.spaces.createAssistantSpace(identityId, name);
    const insert = 'INSERT OR IGNORE INTO assistantProfiles VALUES ($spaceId, $userTitle)';
    this.#database.run(insert, { spaceId, userTitle });
  }

  async #describe(identityId: string): Promise<AssistantProfile> {
    const { spaces, findObstacle } = this.#options;
    const space = spaces.isUsed ? spaces.store.findAssistantSpace(identityId) : undefined;
    const userTitle = space && this.findUserTitle(space.id);
    if (!space || userTitle === undefined) return { status: 'NONE' };
    const profile = { name: space.assistantName, user_title: userTitle };
    return {
      status: 'READY',
      profile,
      creation_profile: profile,
      assistant: {
        space_id: space.id,
        conversation_id: space.conversationId,
        can_execute: (await findObstacle()) === undefined,
      },
    };
  }

  get #database() {
    const { database } = this.#options.spaces;
    if (!this.#hasTable) database.define(schema);
    this.#hasTable = true;
    return database;
  }
}

/** The names also stand in the assistant's instructions, which they must not extend. */
function toLine(text: string): string {
  return text.replaceAll(/\p{Cc}+/gu, ' ').trim();
}
