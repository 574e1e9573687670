import type {
  SpaceCommand,
  SpaceCommandResult,
  SpaceMessage,
} from '#shared/spaces/conversation.ts';
import type { Space } from '#shared/spaces/records.ts';
import type { Identity } from '../sign-in/identities.ts';
import type { AssistantTurns } from './assistant-turns.ts';
import { type ConversationStore, toRemoved } from './conversation-store.ts';
import type { SpaceFiles } from './space-files.ts';

interface Options {
  store: ConversationStore;
  turns: Pick<AssistantTurns, 'isBusyWith'>;
  files: Pick<SpaceFiles, 'find'>;
}

type Outcome = Pick<SpaceCommandResult, 'code' | 'messageId'>;
type Failure = 'NOT_FOUND' | 'FORBIDDEN' | 'CONFLICT' | 'INVALID';
type CommandOf<Kind extends SpaceCommand['kind']> = Extract<SpaceCommand, { kind: Kind }>;

interface Member {
  space: Space;
  identity: Identity;
}

/** Carries out what members do with the messages of their space, each command once. */
export class ConversationCommands {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Returns the stored result if the command has been done before. `isNew` says whether it had to be done. */
  run(member: Member, command: SpaceCommand): { result: SpaceCommandResult; isNew: boolean } {
    const { store } = this.#options;
    const { commandId } = command;
    const known = this.findResult(member, commandId);
    if (known?.status === 'SUCCEEDED') return { result: known, isNew: false };
    const result = store.write(() => {
      const { code, messageId } = this.#apply(member, command);
      const status = code === undefined ? 'SUCCEEDED' : 'FAILED';
      const done: SpaceCommandResult = { commandId, status, code, messageId };
      store.saveResult(member.space.id, member.identity.id, commandId, JSON.stringify(done));
      return done;
    });
    return { result, isNew: true };
  }

  findResult({ space, identity }: Member, commandId: string): SpaceCommandResult | undefined {
    const text = this.#options.store.findResult(space.id, identity.id, commandId);
    return text === undefined ? undefined : (JSON.parse(text) as SpaceCommandResult);
  }

  #apply(member: Member, command: SpaceCommand): Outcome {
    if (command.kind === 'send') return this.#send(member, command);
    const message = this.#options.store.find(member.space.id, command.messageId);
    if (message?.visibility !== 'active') return fail('NOT_FOUND');
    switch (command.kind) {
      case 'edit':
        return this.#edit(member, message, command);
      case 'react':
        return this.#react(member, message, command);
      case 'remove':
        return this.#remove(member, message, command);
      case 'stop':
        // An answer that has just ended needs no stop.
        return message.contentType === 'text/agent' ? {} : fail('INVALID');
    }
  }

  #send({ space, identity }: Member, command: CommandOf<'send'>): Outcome {
    const { store, files } = this.#options;
    const { text, replyTo } = command;
    const attached = command.files.map(({ entryId }) => files.find(space.id, entryId));
    const found = attached.filter((file) => file !== undefined);
    const quoted = replyTo === null ? undefined : store.find(space.id, replyTo);
    // The quoted message may have been removed while the member was writing.
    if (found.length < attached.length || (replyTo !== null && !quoted)) return fail('NOT_FOUND');
    if (text.trim() === '' && found.length === 0) return fail('INVALID');
    // Readers recognise by the id what they are still sending.
    const messageId = command.commandId;
    if (store.hasMessage(messageId)) return fail('CONFLICT');
    const isForAssistant = command.isForAssistant || space.kind === 'assistant';
    store.add(
      {
        messageId,
        conversationId: space.conversation_id,
        spaceId: space.id,
        replyTo,
        threadId: quoted ? (quoted.threadId ?? quoted.messageId) : null,
        sender: { kind: 'member', id: identity.userId, name: identity.name },
        contentType: 'text/plain',
        text,
        files: found,
        visibility: 'active',
        reactions: [],
        createdAt: new Date().toISOString(),
      },
      isForAssistant ? identity.id : null,
    );
    return { messageId };
  }

  #edit(member: Member, message: SpaceMessage, command: CommandOf<'edit'>): Outcome {
    if (!isOwn(member, message)) return fail('FORBIDDEN');
    if (message.revision !== command.expectedRevision) return fail('CONFLICT');
    if (command.text.trim() === '' && message.files.length === 0) return fail('INVALID');
    const editedAt = new Date().toISOString();
    this.#options.store.update({ ...message, text: command.text, editedAt });
    return {};
  }

  #react(
    { identity: { userId } }: Member,
    message: SpaceMessage,
    { emoji, isSet }: CommandOf<'react'>,
  ): Outcome {
    if (this.#isBusyWith(message)) return fail('CONFLICT');
    const others = message.reactions.filter((reaction) => reaction.emoji !== emoji);
    const given = message.reactions.find((reaction) => reaction.emoji === emoji)?.memberIds ?? [];
    const memberIds = given.filter((id) => id !== userId);
    if (isSet) memberIds.push(userId);
    const reactions = memberIds.length > 0 ? [...others, { emoji, memberIds }] : others;
    this.#options.store.update({ ...message, reactions });
    return {};
  }

  #remove(member: Member, message: SpaceMessage, command: CommandOf<'remove'>): Outcome {
    const { store } = this.#options;
    const { expectedRevision = message.revision } = command;
    if (!isOwn(member, message) && member.space.role !== 'owner') return fail('FORBIDDEN');
    if (message.revision !== expectedRevision || this.#isBusyWith(message)) return fail('CONFLICT');
    store.update(toRemoved(message));
    // The assistant need not read it any more.
    store.assign(message.messageId, null);
    return {};
  }

  /** What the assistant is writing changes only by itself. */
  #isBusyWith({ spaceId, messageId }: SpaceMessage): boolean {
    return this.#options.turns.isBusyWith(spaceId, messageId);
  }
}

function isOwn({ identity }: Member, { sender }: SpaceMessage): boolean {
  return sender.kind === 'member' && sender.id === identity.userId;
}

function fail(code: Failure): Outcome {
  return { code };
}
