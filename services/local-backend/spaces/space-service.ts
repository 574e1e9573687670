import { existsSync } from 'node:fs';
import path from 'node:path';
import { Emitter } from '#shared/async/emitter.ts';
import type { SpacePush } from '#shared/spaces/conversation.ts';
import type { Space } from '#shared/spaces/records.ts';
import type { Route } from '../core/call.ts';
import { StateDatabase } from '../core/state-database.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import { refuse } from './requests.ts';
import { createSpaceRoutes } from './space-routes.ts';
import {
  type MemberRole,
  type SpaceChanges,
  SpaceStore,
  type StoredSpace,
  toSpace,
} from './space-store.ts';

export interface SpaceChange {
  spaceId: string;
  change: Extract<SpacePush, { type: 'space' }>['change'];
  /** The identities that have just lost their access. */
  removed?: readonly string[];
}

export interface SpacePerson {
  /** The id on the wire, which is that of the user. */
  id: string;
  identityId: string;
  name: string;
  role: MemberRole;
}

export interface NewTeamSpace {
  name: string;
  assistantName: string;
  description?: string;
  iconId?: string;
  memberIds?: readonly string[];
}

const databaseName = 'spaces.sqlite';

/** Keeps the spaces in which people work together with an assistant, and says who belongs to them. */
export class SpaceService {
  /** Emits after each change of a space, its members or its files. */
  readonly changed = new Emitter<SpaceChange>((error) =>
    console.error('Local services: Failed to follow a change of a space.', error),
  );
  readonly #accounts: Accounts;
  readonly #folder: string;
  #state: { database: StateDatabase; store: SpaceStore } | undefined;

  constructor({ accounts, folder }: { accounts: Accounts; folder: string }) {
    this.#accounts = accounts;
    this.#folder = path.join(folder, 'spaces');
  }

  get routes(): Route[] {
    return createSpaceRoutes(this, this.#accounts);
  }

  /** Whether there has ever been a space. Does not open the database, which most accounts never need. */
  get isUsed(): boolean {
    return this.#state !== undefined || existsSync(path.join(this.#folder, databaseName));
  }

  /** Holds what belongs to spaces. Rows that refer to a space with `ON DELETE CASCADE` end with it. */
  get database(): StateDatabase {
    return this.#open().database;
  }

  get store(): SpaceStore {
    return this.#open().store;
  }

  /** Returns the space if the identity is a member of it at this moment. */
  find(identityId: string, spaceId: string): Space | undefined {
    const space = this.store.findJoined(spaceId, identityId);
    return space && toSpace(space);
  }

  /** Returns the people in a space. The owner comes first. */
  listMembers(spaceId: string): SpacePerson[] {
    const identities = new Map(this.#accounts.identities.map((one) => [one.id, one]));
    return this.store.listMembers(spaceId).flatMap(({ identityId, role }) => {
      const identity = identities.get(identityId);
      return identity ? [{ id: identity.userId, identityId, name: identity.name, role }] : [];
    });
  }

  /** Returns the space's assistant as a member. */
  findAssistant(spaceId: string): { id: string; name: string; description: string } | undefined {
    const space = this.store.find(spaceId);
    return (
      space && {
        id: assistantIdOf(space),
        name: space.assistantName,
        description: space.assistantDescription,
      }
    );
  }

  /** Returns the space of the identity's personal assistant. The first call creates it. */
  createAssistantSpace(identityId: string, name: string): Space {
    const known = this.store.findAssistantSpace(identityId);
    if (known) return toSpace(known);
    const owner = this.#accounts.identities.find(({ id }) => id === identityId);
    if (!owner) throw refuse(404, 'member_not_found');
    const space = { name, assistantName: name, orgId: owner.organization?.id ?? null };
    const ownership = { ownerId: owner.id, ownerUserId: owner.userId };
    const spaceId = this.store.create({ ...space, ...ownership, kind: 'assistant' }, [], null);
    this.changed.emit({ spaceId, change: 'created' });
    return this.find(identityId, spaceId)!;
  }

  /** Creates a space for members of an organisation. A repeat with the same key returns the same space. */
  createTeamSpace(owner: Identity, request: NewTeamSpace, creationKey: string | null): Space {
    if (!owner.organization) throw refuse(403, 'organization_required');
    const known = creationKey === null ? undefined : this.store.findCreated(owner.id, creationKey);
    const { memberIds = [], ...space } = request;
    const spaceId =
      known ??
      this.store.create(
        {
          ...space,
          kind: 'team',
          orgId: owner.organization.id,
          ownerId: owner.id,
          ownerUserId: owner.userId,
        },
        this.identitiesOfUsers(owner.organization.id, memberIds),
        creationKey,
      );
    if (known === undefined) this.changed.emit({ spaceId, change: 'created' });
    return this.find(owner.id, spaceId)!;
  }

  update(spaceId: string, changes: SpaceChanges): void {
    this.store.update(spaceId, changes);
    this.changed.emit({ spaceId, change: 'updated' });
  }

  delete(spaceId: string): void {
    const removed = this.store.listMembers(spaceId).map(({ identityId }) => identityId);
    this.store.delete(spaceId);
    this.changed.emit({ spaceId, change: 'removed', removed });
  }

  addMembers(spaceId: string, identityIds: readonly string[]): void {
    this.store.addMembers(spaceId, identityIds);
    this.changed.emit({ spaceId, change: 'members' });
  }

  /** Ends the access of these identities at once. */
  removeMembers(spaceId: string, identityIds: readonly string[]): void {
    this.store.removeMembers(spaceId, identityIds);
    this.changed.emit({ spaceId, change: 'members', removed: identityIds });
  }

  /** Returns the identities of these users in an organisation. Refuses the request if one does not belong to it. */
  identitiesOfUsers(orgId: string | null, userIds: readonly string[]): string[] {
    const colleagues = this.listColleagues(orgId);
    return userIds.map((userId) => {
      const colleague = colleagues.find((one) => one.userId === userId);
      if (!colleague) throw refuse(404, 'member_not_found');
      return colleague.id;
    });
  }

  /** Returns the members of an organisation, without test accounts that nobody can sign in to. */
  listColleagues(orgId: string | null): Identity[] {
    const { identities, offeredIdentities } = this.#accounts;
    const userIds = new Set(offeredIdentities.map(({ userId }) => userId));
    return identities.filter(
      ({ userId, organization }) => organization?.id === orgId && userIds.has(userId),
    );
  }

  /** Returns a function that names whoever has added something to the space. Null stands for the assistant. */
  nameAuthors(spaceId: string): (identityId: string | null) => { id: string; name: string } {
    const { id = '', name = '' } = this.findAssistant(spaceId) ?? {};
    const people = new Map(
      this.#accounts.identities.map((one) => [one.id, { id: one.userId, name: one.name }]),
    );
    return (identityId) =>
      identityId === null ? { id, name } : (people.get(identityId) ?? { id: identityId, name: '' });
  }

  close(): void {
    this.#state?.database.close();
    this.#state = undefined;
  }

  /** Opens the database at the first use. */
  #open(): { database: StateDatabase; store: SpaceStore } {
    if (!this.#state) {
      const database = new StateDatabase(path.join(this.#folder, databaseName));
      this.#state = { database, store: new SpaceStore(database) };
    }
    return this.#state;
  }
}

function assistantIdOf({ id }: StoredSpace): string {
  return `assistant-${id}`;
}
