import { randomUUID } from 'node:crypto';
import type { Space } from '#shared/spaces/records.ts';
import type { StateDatabase } from '../core/state-database.ts';

export type MemberRole = Space['role'];

export interface StoredSpace {
  id: string;
  kind: Space['kind'];
  /** Null for the personal assistant of an account without an organisation. */
  orgId: string | null;
  name: string;
  description: string;
  /** The identity that owns the space, and its user. */
  ownerId: string;
  ownerUserId: string;
  conversationId: string;
  iconId: string | null;
  assistantName: string;
  assistantDescription: string;
  createdAt: string;
  updatedAt: string;
}

export interface JoinedSpace extends StoredSpace {
  /** The role of the identity that has asked. */
  role: MemberRole;
  memberCount: number;
}

export type SpaceChanges = Partial<
  Pick<StoredSpace, 'name' | 'description' | 'iconId' | 'assistantName' | 'assistantDescription'>
>;

type NewSpace = Pick<
  StoredSpace,
  'kind' | 'orgId' | 'name' | 'ownerId' | 'ownerUserId' | 'assistantName'
> &
  Partial<Pick<StoredSpace, 'description' | 'iconId'>>;

const schema = `
  CREATE TABLE IF NOT EXISTS icons (
    id TEXT PRIMARY KEY, uploaderId TEXT NOT NULL, content BLOB NOT NULL, createdAt TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS spaces (
    id TEXT PRIMARY KEY, kind TEXT NOT NULL, orgId TEXT, name TEXT NOT NULL, description TEXT NOT NULL,
    ownerId TEXT NOT NULL, ownerUserId TEXT NOT NULL, conversationId TEXT NOT NULL, iconId TEXT REFERENCES icons,
    assistantName TEXT NOT NULL, assistantDescription TEXT NOT NULL, creationKey TEXT,
    createdAt TEXT NOT NULL, updatedAt TEXT NOT NULL, UNIQUE (ownerId, creationKey)
  );
  CREATE UNIQUE INDEX IF NOT EXISTS spaces_assistant ON spaces (ownerId) WHERE kind = 'assistant';
  CREATE TABLE IF NOT EXISTS members (
    spaceId TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, identityId TEXT NOT NULL,
    role TEXT NOT NULL, PRIMARY KEY (spaceId, identityId)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS members_identity ON members (identityId);
`;

const joined = `
  SELECT spaces.*, role, (SELECT count(*) FROM members WHERE spaceId = id) AS memberCount
  FROM spaces JOIN members ON spaceId = id WHERE identityId = $identityId`;

const unusedIconMs = 24 * 60 * 60_000;

/** Keeps the spaces and their members. */
export class SpaceStore {
  readonly #database: StateDatabase;

  constructor(database: StateDatabase) {
    this.#database = database;
    database.define(schema);
  }

  /** Returns the team spaces of the identity. The one that has changed last comes first. */
  listTeams(identityId: string): JoinedSpace[] {
    return this.#database.all(`${joined} AND kind = 'team' ORDER BY updatedAt DESC, id`, {
      identityId,
    });
  }

  /** Returns the space if the identity is a member of it. */
  findJoined(id: string, identityId: string): JoinedSpace | undefined {
    return this.#database.get(`${joined} AND id = $id`, { id, identityId });
  }

  findAssistantSpace(identityId: string): JoinedSpace | undefined {
    return this.#database.get(`${joined} AND kind = 'assistant'`, { identityId });
  }

  find(id: string): StoredSpace | undefined {
    return this.#database.get('SELECT * FROM spaces WHERE id = $id', { id });
  }

  /** Returns the id of the space that the owner has created with this key, if there is one. */
  findCreated(ownerId: string, creationKey: string): string | undefined {
    return this.#database.get<{ id: string }>(
      'SELECT id FROM spaces WHERE ownerId = $ownerId AND creationKey = $creationKey',
      { ownerId, creationKey },
    )?.id;
  }

  create(space: NewSpace, memberIds: readonly string[], creationKey: string | null): string {
    const id = randomUUID();
    this.#database.write(() => {
      this.#database.run(
        `INSERT INTO spaces VALUES ($id, $kind, $orgId, $name, $description, $ownerId, $ownerUserId, $conversationId, $iconId,
         $assistantName, '', $creationKey, $now, $now)`,
        {
          ...space,
          description: space.description ?? '',
          iconId: space.iconId ?? null,
          id,
          conversationId: randomUUID(),
          creationKey,
          now: new Date().toISOString(),
        },
      );
      this.#addMember(id, space.ownerId, 'owner');
      for (const identityId of memberIds) this.#addMember(id, identityId, 'member');
    });
    return id;
  }

  update(id: string, changes: SpaceChanges): void {
    this.#database.write(() => {
      const space = this.find(id);
      if (!space) return;
      const { name, description, iconId, assistantName, assistantDescription } = {
        ...space,
        ...changes,
      };
      this.#database.run(
        `UPDATE spaces SET name = $name, description = $description, iconId = $iconId, assistantName = $assistantName,
         assistantDescription = $assistantDescription, updatedAt = $now WHERE id = $id`,
        {
          id,
          name,
          description,
          iconId,
          assistantName,
          assistantDescription,
          now: new Date().toISOString(),
        },
      );
    });
  }

  delete(id: string): void {
    this.#database.run('DELETE FROM spaces WHERE id = $id', { id });
  }

  /** The owner comes first. */
  listMembers(spaceId: string): { identityId: string; role: MemberRole }[] {
    return this.#database.all(
      "SELECT identityId, role FROM members WHERE spaceId = $spaceId ORDER BY role <> 'owner', identityId",
      { spaceId },
    );
  }

  /** Keeps the role of those who are members already. */
  addMembers(spaceId: string, identityIds: readonly string[]): void {
    this.#database.write(() => {
      for (const identityId of identityIds) this.#addMember(spaceId, identityId, 'member');
    });
  }

  removeMembers(spaceId: string, identityIds: readonly string[]): void {
    this.#database.write(() => {
      for (const identityId of identityIds)
        this.#database.run(
          'DELETE FROM members WHERE spaceId = $spaceId AND identityId = $identityId',
          { spaceId, identityId },
        );
    });
  }

  /** Also deletes the icons that nobody has used for a day. */
  addIcon(uploaderId: string, content: Buffer): string {
    const id = randomUUID();
    const now = Date.now();
    this.#database.write(() => {
      this.#database.run(
        `DELETE FROM icons WHERE createdAt < $limit
         AND id NOT IN (SELECT iconId FROM spaces WHERE iconId IS NOT NULL)`,
        { limit: new Date(now - unusedIconMs).toISOString() },
      );
      this.#database.run('INSERT INTO icons VALUES ($id, $uploaderId, $content, $now)', {
        id,
        uploaderId,
        content,
        now: new Date(now).toISOString(),
      });
    });
    return id;
  }

  findIcon(id: string): { uploaderId: string; content: Buffer } | undefined {
    return this.#database.get('SELECT uploaderId, content FROM icons WHERE id = $id', { id });
  }

  #addMember(spaceId: string, identityId: string, role: MemberRole): void {
    this.#database.run('INSERT OR IGNORE INTO members VALUES ($spaceId, $identityId, $role)', {
      spaceId,
      identityId,
      role,
    });
  }
}

/** Returns a space in the form that clients read. */
export function toSpace(space: JoinedSpace): Space {
  return {
    id: space.id,
    name: space.name,
    description: space.description,
    kind: space.kind,
    owner_id: space.ownerUserId,
    conversation_id: space.conversationId,
    has_icon: space.iconId !== null,
    member_count: space.memberCount,
    role: space.role,
    created_at: space.createdAt,
    updated_at: space.updatedAt,
  };
}
