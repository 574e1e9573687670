import { randomUUID } from 'node:crypto';
import type * as z from 'zod/mini';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  SpaceCommand,
  SpaceCommandResult,
  SpaceInteraction,
  SpacePush,
} from '#shared/spaces/conversation.ts';
import { pageOf, readPages, spaceSchema } from '#shared/spaces/records.ts';
import { createSpaceApiClient } from '#shared/spaces/space-client.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceApi, SpaceRequest } from '../api/space-api.ts';
import type { createSpaceAgentInteractionService } from './agent-interaction.ts';
import { CollaborationImError, readCollaborationDiagnosticData } from './collaboration-errors.ts';
import { CommandChannel } from './commands/command-channel.ts';
import { createCommandProtection } from './commands/command-fence.ts';
import {
  type ConversationAddress,
  type ConversationPage,
  ConversationReader,
} from './conversation/conversation-reader.ts';
import type { ProtocolLogger } from './diagnostics/protocol-logger.ts';
import { Attention } from './live/attention.ts';
import { WatchNotices } from './live/watch-notices.ts';
import { Outbox } from './outbox/outbox.ts';
import { OutboxStore } from './outbox/outbox-store.ts';

const spacesPageSchema = pageOf(spaceSchema);

/** Whose spaces are shown. */
export interface CollaborationIdentity {
  scope: SpaceScope;
  identity: LocalIdentityScope;
}

export interface ContextDeps {
  api: Pick<SpaceApi, 'requestSpaceApi'>;
  sendInteraction: ReturnType<typeof createSpaceAgentInteractionService>;
  isLive: () => boolean;
  retryWindowMs: number;
  pollMs?: number;
  log: ProtocolLogger;
}

/** Everything that the pages of one identity read and send, until the identity leaves. */
export class CollaborationContext {
  readonly id = randomUUID();
  readonly owner: CollaborationIdentity;
  readonly conversations: ConversationReader;
  readonly notices: WatchNotices;
  readonly outbox: Outbox;
  readonly attention: Attention;
  readonly #deps: ContextDeps;
  readonly #client: ReturnType<typeof createSpaceApiClient>;
  readonly #commands: CommandChannel;
  readonly #ended = new AbortController();
  readonly #protect: ReturnType<typeof createCommandProtection>;

  constructor(owner: CollaborationIdentity, deps: ContextDeps) {
    const { isLive, pollMs, retryWindowMs, log } = deps;
    this.owner = owner;
    this.#deps = deps;
    this.#client = createSpaceApiClient((_scope, request) => this.#request(request));
    this.conversations = new ConversationReader((path, schema, signal) =>
      this.#read(path, schema, signal),
    );
    this.#commands = new CommandChannel({ request: (request) => this.#request(request), log });
    this.notices = new WatchNotices({ contextId: this.id, isLive, pollMs });
    const store = new OutboxStore(owner.identity.identityKey);
    this.outbox = new Outbox({ store, commands: this.#commands, retryWindowMs, log });
    this.attention = new Attention({
      run: (work) => runWithChatIdentityScope(owner.identity, work),
      readRevision: async (address, signal) => {
        const page = await this.conversations.listMessages({ ...address, limit: 1 }, signal);
        return page.revision;
      },
    });
    this.#protect = createCommandProtection({
      protect: (command) => command(),
      readDiagnosticData: readCollaborationDiagnosticData,
      createImError: (code, details) => new CollaborationImError(code, details),
    });
  }

  /** Throws "STALE_CONTEXT" once the identity has left. */
  readonly assertCurrent = (): void => {
    if (!this.#ended.signal.aborted) return;
    const diagnostic = { ownerHash: sha256Hex(this.id), guardReason: 'service_context_changed' };
    throw new CollaborationImError('STALE_CONTEXT', { diagnostic });
  };

  /** Notes what a page has read, so that other pages and the outbox no longer show it as new. */
  noteRead(
    window: Pick<ShellWindow, 'isFocused'>,
    address: ConversationAddress,
    { messages, revision }: ConversationPage,
  ): void {
    const hasSeenNews = this.attention.noteRead(window, address, revision);
    if (hasSeenNews) this.notices.notify({ scopes: ['attention'] });
    // The page gets its answer first, so that a message is never missing in between.
    const messageIds = new Set(messages.map(({ messageId }) => messageId));
    setImmediate(() => this.outbox.noteRead(messageIds));
  }

  notePush(push: SpacePush): void {
    const { spaceId } = push;
    if (push.type === 'space') {
      if (push.change === 'removed') this.outbox.forgetSpace(spaceId);
      return this.notices.notify({ scopes: ['members'] });
    }
    const { conversationId, revision, scopes } = push;
    this.attention.noteChange({ spaceId, conversationId, revision });
    this.notices.notify({
      scopes: ['attention', ...scopes],
      conversationIds: [conversationId],
    });
  }

  /** Returns the conversations with news that the user has not seen. */
  async readAttention(signal?: AbortSignal): Promise<ConversationAddress[]> {
    const { attention } = this;
    if (!attention.isComplete)
      await attention.reconcile(await this.#listConversations(signal), signal);
    return attention.listUnread();
  }

  /** Finds the space of a conversation, for a page that does not know it. */
  async findSpaceId(conversationId: string, signal?: AbortSignal): Promise<string> {
    const conversations = await this.#listConversations(signal);
    const found = conversations.find((each) => each.conversationId === conversationId);
    if (!found) throw new SpaceApiError(404, 'not_found');
    return found.spaceId;
  }

  /** Carries out a command on a message. Throws "RESULT_UNKNOWN" if nobody knows what has become of it. */
  async execute(address: ConversationAddress, command: SpaceCommand): Promise<SpaceCommandResult> {
    const checkFence = (): void => assertLocalIdentityScope(this.owner.identity);
    return this.#protect(command.commandId, checkFence, async () => {
      const result = await this.#commands.execute(address.spaceId, command);
      checkFence();
      return result;
    });
  }

  /** Sends a member's answer to a question. Returns null if this computer is not connected. */
  submitInteraction(interaction: SpaceInteraction, signal?: AbortSignal) {
    const payload = Buffer.from(JSON.stringify(interaction));
    return this.#deps.sendInteraction(this.owner.scope, payload, signal);
  }

  dispose(): void {
    this.#ended.abort();
    this.outbox.dispose();
    this.attention.dispose();
  }

  async #listConversations(signal?: AbortSignal): Promise<ConversationAddress[]> {
    const spaces = await readPages((query) =>
      this.#read(`/space/v1/users/me/spaces${query && `?${query}`}`, spacesPageSchema, signal),
    );
    return spaces.map(({ id: spaceId, conversation_id: conversationId }) => ({
      spaceId,
      conversationId,
    }));
  }

  async #read<Schema extends z.ZodMiniType>(
    path: string,
    schema: Schema,
    signal?: AbortSignal,
  ): Promise<z.infer<Schema>> {
    const request = { method: 'GET' as const, path, signal };
    const answer = await this.#client.checkedSpaceRequest(this.owner.scope, request);
    return schema.parse(answer);
  }

  #request(request: SpaceRequest) {
    const { scope, identity } = this.owner;
    const guarded = { ...request, assertCurrent: this.assertCurrent };
    return runWithChatIdentityScope(identity, () => this.#deps.api.requestSpaceApi(scope, guarded));
  }
}
