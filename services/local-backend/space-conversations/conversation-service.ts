import { isDiskFull } from '#shared/errors.ts';
import {
  SPACE_INTERACTION_ROUTE,
  type SpaceCommand,
  type SpaceCommandResult,
  spaceCommandSchema,
  type SpaceInteraction,
  type SpaceInteractionAnswer,
  spaceInteractionSchema,
  type SpaceMessagesPage,
} from '#shared/spaces/conversation.ts';
import type { Space } from '#shared/spaces/records.ts';
import type { CloudScheduler } from '../cloud-scheduler/cloud-scheduler.ts';
import { type Call, json, type Route } from '../core/call.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { SessionRecord } from '../sessions/session-record.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import type { SpaceDrive } from '../space-drive/space-drive.ts';
import { readBody, refuse } from '../spaces/requests.ts';
import type { SpaceChange, SpaceService } from '../spaces/space-service.ts';
import type { SpaceSetup } from '../task-runner/task-runner.ts';
import { type TaskFolders, toVisiblePath } from '../task-runner/task-sandbox.ts';
import { createAssistantPrompt, createTeamPrompt } from './agent-prompts.ts';
import { AssistantTurns, ownerOf } from './assistant-turns.ts';
import { ConversationCommands } from './conversation-commands.ts';
import { ConversationStore } from './conversation-store.ts';
import { PersonalAssistants } from './personal-assistants.ts';
import { SpaceFiles } from './space-files.ts';
import { SpacePushes } from './space-pushes.ts';

interface Options {
  folder: string;
  accounts: Accounts;
  devices: DeviceService;
  sessions: SessionService;
  schedules: CloudScheduler;
  spaces: SpaceService;
  drive: SpaceDrive;
  /** Says why no turn can run on this computer. */
  findObstacle: () => Promise<string | undefined>;
}

interface State {
  store: ConversationStore;
  turns: AssistantTurns;
  commands: ConversationCommands;
}

const defaultPageSize = 50;
const maxPageSize = 100;

/** Leads the conversations of the spaces, in which people write with each other and with an assistant. */
export class ConversationService {
  readonly #options: Options;
  readonly #pushes: SpacePushes;
  readonly #files: SpaceFiles;
  readonly #assistants: PersonalAssistants;
  #state: State | undefined;

  constructor(options: Options) {
    const { devices, spaces } = options;
    this.#options = options;
    this.#pushes = new SpacePushes(options);
    this.#files = new SpaceFiles(options);
    this.#assistants = new PersonalAssistants({
      ...options,
      findMention: (...task) => this.#findMention(...task),
    });
    spaces.changed.on((change) => this.#follow(change));
    devices.addRoute(SPACE_INTERACTION_ROUTE, spaceInteractionSchema, ({ identityId }, reply) =>
      this.#answer(identityId, reply),
    );
  }

  get routes(): Route[] {
    const { accounts, spaces } = this.#options;
    const path = '/space/v1/spaces/:id/conversation';
    const route = (
      method: Route['method'],
      place: string,
      handle: (member: { space: Space; identity: Identity }, call: Call) => unknown,
    ): Route =>
      accounts.route(method, path + place, ({ identity }, call) => {
        const space = spaces.find(identity.id, call.params.id ?? '');
        if (!space) throw refuse(404, 'not_found');
        try {
          return json(handle({ space, identity }, call));
        } catch (error) {
          throw isDiskFull(error) ? refuse(507, 'storage_full') : error;
        }
      });
    return [
      ...this.#assistants.routes,
      route('GET', '/messages', ({ space }, { url }) => this.#readPage(space, url.searchParams)),
      route('GET', '/messages/:messageId', ({ space }, { params }) => {
        const { store, turns } = this.#open();
        const message = store.find(space.id, params.messageId ?? '');
        if (!message) throw refuse(404, 'not_found');
        return turns.complete(message);
      }),
      route('POST', '/commands', (member, call) => {
        const command = readBody(call, spaceCommandSchema);
        if (!command) throw refuse(400, 'invalid_request');
        return this.#run(member, command);
      }),
      route('GET', '/commands/:commandId', (member, { params }) => {
        const result = this.#open().commands.findResult(member, params.commandId ?? '');
        if (!result) throw refuse(404, 'not_found');
        return result;
      }),
    ];
  }

  /**
   * Goes on with what an earlier process has left: answers that it was writing, messages that nobody has read, and the
   * conversations of deleted spaces.
   */
  resume(): void {
    const { sessions, spaces } = this.#options;
    if (!spaces.isUsed) return;
    try {
      const { store, turns } = this.#open();
      for (const owner of sessions.listOwners()) {
        const spaceId = spaceOf(owner);
        if (spaceId !== undefined && !spaces.store.find(spaceId)) this.#deleteSession(spaceId);
      }
      for (const spaceId of store.listBusy()) turns.start(spaceId);
    } catch (error) {
      // The disk may be full. Everything else can work all the same.
      console.error('Local services: Failed to go on with the conversations of spaces.', error);
    }
  }

  /** Prepares the agent of a space for a turn. Returns undefined for a session that belongs to no space. */
  prepareAgent({ identityId }: SessionRecord, folders: TaskFolders): SpaceSetup | undefined {
    const spaceId = spaceOf(identityId);
    if (spaceId === undefined) return undefined;
    const { spaces } = this.#options;
    const members = spaces.listMembers(spaceId);
    const memberIds = members.map(({ identityId: id }) => id);
    const [owner] = members;
    const space = owner && spaces.find(owner.identityId, spaceId);
    const assistant = spaces.findAssistant(spaceId);
    if (!space || !assistant) throw new Error('The space has been deleted');
    this.#files.share(spaceId, folders.space);
    const setting = {
      workFolder: toVisiblePath(folders, folders.work),
      filesFolder: toVisiblePath(folders, folders.space),
      assistant,
    };
    if (space.kind === 'team')
      return { systemPrompt: createTeamPrompt(setting, space), connectors: [], memberIds };
    const userTitle = this.#assistants.findUserTitle(spaceId) ?? '';
    const systemPrompt = createAssistantPrompt(setting, userTitle);
    return { systemPrompt, connectors: [this.#assistants.connector], memberIds };
  }

  close(): void {
    this.#state?.turns.close();
  }

  /** Returns the message that mentions the task, among those that the identity's assistant is answering. */
  #findMention(identityId: string, taskId: string): string | undefined {
    const { store } = this.#open();
    const space = this.#options.spaces.store.findAssistantSpace(identityId);
    const answerId = space && store.answerOf(space.id);
    if (!space || answerId === undefined) return undefined;
    const messages = store.listFor(space.id, answerId).map(({ message }) => message);
    return messages.findLast(({ text }) => text.includes(`@[task:${taskId}:`))?.messageId;
  }

  /** Opens the conversations at the first use. */
  #open(): State {
    if (!this.#state) {
      const files = this.#files;
      const store = new ConversationStore(this.#options.spaces.database);
      const onChange = (spaceId: string, scopes: string[]): void => this.#tell(spaceId, scopes);
      const turns = new AssistantTurns({
        ...this.#options,
        store,
        files,
        findUserTitle: (spaceId) => this.#assistants.findUserTitle(spaceId),
        onChange,
      });
      const commands = new ConversationCommands({ store, turns, files });
      this.#state = { store, turns, commands };
    }
    return this.#state;
  }

  #readPage(space: Space, query: URLSearchParams): SpaceMessagesPage {
    const { store, turns } = this.#open();
    const afterRevision = readNumber(query, 'after_revision');
    const { messages, hasMore } = store.list(space.id, {
      limit: Math.min(Math.max(readNumber(query, 'limit') ?? defaultPageSize, 1), maxPageSize),
      before: readNumber(query, 'before'),
      afterRevision,
      threadId: query.get('thread_id') ?? undefined,
    });
    const isUpdate = afterRevision !== undefined;
    const [, knownId, length] = /^(.+):(\d+)$/.exec(query.get('content_after') ?? '') ?? [];
    return {
      conversationId: space.conversation_id,
      revision: isUpdate && hasMore ? messages.at(-1)!.revision : store.revisionOf(space.id),
      messages: messages.map((message) => {
        const complete = turns.complete(message);
        const { messageId, structuredContent: content = '' } = complete;
        const contentOffset = Number(length);
        if (messageId !== knownId || contentOffset > content.length) return complete;
        return { ...complete, structuredContent: content.slice(contentOffset), contentOffset };
      }),
      hasMoreBefore: !isUpdate && hasMore,
      hasMoreAfter: isUpdate && hasMore,
      assistant: turns.describe(space.id),
    };
  }

  #run(member: { space: Space; identity: Identity }, command: SpaceCommand): SpaceCommandResult {
    const { commands, turns } = this.#open();
    const { result, isNew } = commands.run(member, command);
    if (!isNew || result.status === 'FAILED') return result;
    const { id } = member.space;
    if (command.kind === 'stop') turns.stop(id, command.messageId);
    else this.#tell(id, ['messages', 'status']);
    if (command.kind === 'send') turns.start(id);
    return result;
  }

  #answer(
    identityId: string,
    interaction: SpaceInteraction,
  ): { status: number; body: SpaceInteractionAnswer } {
    const { spaceId, conversationId, outputId } = interaction;
    const space = this.#options.spaces.find(identityId, spaceId);
    if (space?.conversation_id !== conversationId)
      return { status: 403, body: { outputId, code: 'FORBIDDEN' } };
    return this.#open().turns.settle(interaction, identityId);
  }

  #tell(spaceId: string, scopes: string[]): void {
    const { spaces } = this.#options;
    const conversationId = spaces.store.find(spaceId)?.conversationId;
    if (conversationId === undefined) return;
    const revision = this.#open().store.revisionOf(spaceId);
    this.#pushes.send({ type: 'conversation', spaceId, conversationId, revision, scopes });
  }

  #follow({ spaceId, change, removed = [] }: SpaceChange): void {
    if (change === 'removed') this.#deleteSession(spaceId);
    else if (removed.length > 0) this.#open().turns.stopFor(spaceId, removed);
  }

  #deleteSession(spaceId: string): void {
    const deletion = this.#open().turns.deleteSession(spaceId);
    deletion.catch((error: unknown) => {
      console.error('Local services: Failed to delete the conversation of a space.', error);
    });
  }
}

/** Returns the space that a session belongs to. */
function spaceOf(identityId: string): string | undefined {
  const prefix = ownerOf('');
  return identityId.startsWith(prefix) ? identityId.slice(prefix.length) : undefined;
}

function readNumber(query: URLSearchParams, name: string): number | undefined {
  const value = query.get(name);
  if (value === null) return undefined;
  if (!/^\d{1,15}$/.test(value)) throw refuse(400, 'invalid_request');
  return Number(value);
}
