import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import Database from '#platform/system/sqlite.ts';
import type { Passage, Section, SourceFailure } from '#shared/knowledge-bases/records.ts';
import { splitIntoPassages } from './passages.ts';
import { toIndexedText, toIndexQuery } from './search-terms.ts';

export type MemberRole = 'owner' | 'editor' | 'viewer';

export interface StoredNotebook {
  id: string;
  title: string;
  orgId: string | null;
  role: MemberRole;
  sourceCount: number;
  createdAt: string;
  updatedAt: string;
}

export interface StoredSource {
  id: string;
  notebookId: string;
  /** "file", "folder", "link", or "card" for a note that a user has written. */
  type: 'file' | 'folder' | 'link' | 'card';
  name: string;
  path: string | null;
  parentId: string | null;
  mimeType: string | null;
  size: number;
  url: string | null;
  status: 'processing' | 'ready' | 'failed';
  failure: SourceFailure | null;
  createdAt: string;
}

type NewSource = Pick<StoredSource, 'notebookId' | 'type' | 'name'> & Partial<StoredSource>;

const passagesPerStep = 100;
const candidatesPerResult = 4;

const schema = `
  CREATE TABLE IF NOT EXISTS notebooks (
    id TEXT PRIMARY KEY, title TEXT NOT NULL, orgId TEXT, createdAt TEXT NOT NULL, updatedAt TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS members (
    notebookId TEXT NOT NULL REFERENCES notebooks ON DELETE CASCADE,
    identityId TEXT NOT NULL, role TEXT NOT NULL, PRIMARY KEY (notebookId, identityId)
  );
  CREATE TABLE IF NOT EXISTS sources (
    id TEXT PRIMARY KEY, notebookId TEXT NOT NULL REFERENCES notebooks ON DELETE CASCADE,
    type TEXT NOT NULL, name TEXT NOT NULL, path TEXT, parentId TEXT REFERENCES sources ON DELETE CASCADE,
    mimeType TEXT, size INTEGER NOT NULL, url TEXT, status TEXT NOT NULL, failure TEXT, content TEXT,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS sources_notebook ON sources (notebookId);
  CREATE INDEX IF NOT EXISTS sources_parent ON sources (parentId);
  CREATE TABLE IF NOT EXISTS passages (
    id INTEGER PRIMARY KEY, sourceId TEXT NOT NULL REFERENCES sources ON DELETE CASCADE,
    notebookId TEXT NOT NULL, page INTEGER, heading TEXT, text TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS passages_source ON passages (sourceId);
  CREATE VIRTUAL TABLE IF NOT EXISTS passage_terms USING fts5(
    title, terms, content='', contentless_delete=1, tokenize='porter unicode61 remove_diacritics 2'
  );
  CREATE TRIGGER IF NOT EXISTS passages_deleted AFTER DELETE ON passages BEGIN
    DELETE FROM passage_terms WHERE rowid = old.id;
  END;
`;

const sourceColumns =
  'id, notebookId, type, name, path, parentId, mimeType, size, url, status, failure, createdAt';
const countSources =
  "(SELECT count(*) FROM sources WHERE notebookId = notebooks.id AND type NOT IN ('card', 'folder'))";

/** Keeps notebooks, the text of their sources and its full-text index in one database. */
export class NotebookStore {
  readonly #database: Database.Database;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#database = new Database(path.join(folder, 'notebooks.sqlite'));
    this.#database.pragma('journal_mode = WAL');
    this.#database.pragma('foreign_keys = ON');
    this.#database.exec(schema);
  }

  /** Returns the identity's own notebooks, or those that others share with it. The newest comes first. */
  listNotebooks(identityId: string, kind: 'owned' | 'shared'): StoredNotebook[] {
    return this.#all(
      `SELECT notebooks.*, role, ${countSources} AS sourceCount
       FROM notebooks JOIN members ON notebookId = id
       WHERE identityId = $identityId AND (role = 'owner') = $isOwned ORDER BY updatedAt DESC, id`,
      { identityId, isOwned: kind === 'owned' ? 1 : 0 },
    );
  }

  /** Returns the notebook if the identity is a member of it. */
  findNotebook(id: string, identityId: string): StoredNotebook | undefined {
    return this.#get(
      `SELECT notebooks.*, role, ${countSources} AS sourceCount
       FROM notebooks JOIN members ON notebookId = id WHERE id = $id AND identityId = $identityId`,
      { id, identityId },
    );
  }

  createNotebook(title: string, owner: { id: string; orgId?: string }): string {
    const id = randomUUID();
    const now = new Date().toISOString();
    this.#database.transaction(() => {
      this.#run('INSERT INTO notebooks VALUES ($id, $title, $orgId, $now, $now)', {
        id,
        title,
        orgId: owner.orgId ?? null,
        now,
      });
      this.setMember(id, owner.id, 'owner');
    })();
    return id;
  }

  renameNotebook(id: string, title: string): void {
    this.#run('UPDATE notebooks SET title = $title, updatedAt = $now WHERE id = $id', {
      id,
      title,
      now: new Date().toISOString(),
    });
  }

  deleteNotebook(id: string): void {
    this.#run('DELETE FROM notebooks WHERE id = $id', { id });
  }

  listMembers(notebookId: string): { identityId: string; role: MemberRole }[] {
    return this.#all(
      "SELECT identityId, role FROM members WHERE notebookId = $notebookId ORDER BY role <> 'owner', identityId",
      { notebookId },
    );
  }

  setMember(notebookId: string, identityId: string, role: MemberRole): void {
    this.#run('INSERT OR REPLACE INTO members VALUES ($notebookId, $identityId, $role)', {
      notebookId,
      identityId,
      role,
    });
  }

  removeMember(notebookId: string, identityId: string): void {
    this.#run('DELETE FROM members WHERE notebookId = $notebookId AND identityId = $identityId', {
      notebookId,
      identityId,
    });
  }

  listSources(notebookId: string): StoredSource[] {
    return this.#all(
      `SELECT ${sourceColumns} FROM sources WHERE notebookId = $notebookId ORDER BY createdAt, rowid`,
      { notebookId },
    );
  }

  /** Returns the sources whose text was not read before the back end stopped. */
  listUnreadSources(): StoredSource[] {
    return this.#all(`SELECT ${sourceColumns} FROM sources WHERE status = 'processing'`, {});
  }

  findSource(notebookId: string, id: string): StoredSource | undefined {
    return this.#get(
      `SELECT ${sourceColumns} FROM sources WHERE notebookId = $notebookId AND id = $id`,
      { notebookId, id },
    );
  }

  /** Returns the text that was read from a source. */
  readSections(sourceId: string): Section[] {
    const row = this.#get<{ content: string | null }>(
      'SELECT content FROM sources WHERE id = $sourceId',
      { sourceId },
    );
    return JSON.parse(row?.content ?? '[]') as Section[];
  }

  addSource(fields: NewSource): StoredSource {
    const source: StoredSource = {
      id: randomUUID(),
      path: null,
      parentId: null,
      mimeType: null,
      size: 0,
      url: null,
      status: 'ready',
      failure: null,
      createdAt: new Date().toISOString(),
      ...fields,
    };
    this.#run(
      `INSERT INTO sources (${sourceColumns}) VALUES ($id, $notebookId, $type, $name, $path, $parentId,
       $mimeType, $size, $url, $status, $failure, $createdAt)`,
      source,
    );
    this.#run('UPDATE notebooks SET updatedAt = $createdAt WHERE id = $notebookId', {
      createdAt: source.createdAt,
      notebookId: source.notebookId,
    });
    return source;
  }

  renameSource(id: string, name: string): void {
    this.#run('UPDATE sources SET name = $name WHERE id = $id', { id, name });
  }

  /** Stores and indexes the text of a source. Large texts are written in steps, between which other requests run. */
  async saveText(source: StoredSource, sections: readonly Section[]): Promise<void> {
    const { id, notebookId } = source;
    // The back end may have stopped while it was writing them.
    this.#run('DELETE FROM passages WHERE sourceId = $id', { id });
    const passages = splitIntoPassages(sections);
    for (let start = 0; start < passages.length; start += passagesPerStep) {
      // The source may have been deleted in the meantime.
      if (!this.findSource(notebookId, id)) return;
      this.#addPassages(source, passages.slice(start, start + passagesPerStep));
      await setImmediate();
    }
    this.#run("UPDATE sources SET content = $content, status = 'ready' WHERE id = $id", {
      id,
      content: JSON.stringify(sections),
    });
  }

  markUnread(id: string): void {
    this.#run("UPDATE sources SET status = 'processing', failure = NULL WHERE id = $id", { id });
  }

  markFailed(id: string, failure: SourceFailure): void {
    this.#run("UPDATE sources SET status = 'failed', failure = $failure WHERE id = $id", {
      id,
      failure,
    });
  }

  /** Deletes a source and everything below it. */
  deleteSource(notebookId: string, id: string): void {
    this.#run('DELETE FROM sources WHERE notebookId = $notebookId AND id = $id', {
      notebookId,
      id,
    });
  }

  /** Returns the passages that share the most, and the rarest, words with the query. Copies of a file count once. */
  findPassages(notebookId: string, query: string, limit: number): Passage[] {
    const terms = toIndexQuery(query);
    if (!terms) return [];
    const rows = this.#all<Passage & { page: number | null; heading: string | null }>(
      `SELECT passages.sourceId, sources.name AS sourceTitle, page, heading, text,
              -bm25(passage_terms, 0.5, 1.0) AS score
       FROM passage_terms JOIN passages ON passages.id = passage_terms.rowid
       JOIN sources ON sources.id = passages.sourceId
       WHERE passage_terms MATCH $terms AND passages.notebookId = $notebookId
       ORDER BY score DESC LIMIT $candidates`,
      { terms, notebookId, candidates: limit * candidatesPerResult },
    );
    const texts = rows.map(({ text }) => text);
    const distinct = rows.filter(({ text }, index) => texts.indexOf(text) === index);
    return distinct.slice(0, limit).map(({ page, heading, ...passage }) => ({
      ...passage,
      ...(page !== null && { page }),
      ...(heading !== null && { heading }),
    }));
  }

  #addPassages({ id, notebookId, name }: StoredSource, passages: readonly Section[]): void {
    const addPassage = this.#database.prepare(
      'INSERT INTO passages (sourceId, notebookId, page, heading, text) VALUES (?, ?, ?, ?, ?)',
    );
    const addTerms = this.#database.prepare(
      'INSERT INTO passage_terms (rowid, title, terms) VALUES (?, ?, ?)',
    );
    this.#database.transaction(() => {
      for (const { page = null, heading = null, text } of passages) {
        const { lastInsertRowid } = addPassage.run(id, notebookId, page, heading, text);
        const title = toIndexedText(`${name} ${heading ?? ''}`);
        addTerms.run(lastInsertRowid, title, toIndexedText(text));
      }
    })();
  }

  #all<Row>(sql: string, values: object): Row[] {
    return this.#database.prepare(sql).all(values) as Row[];
  }

  #get<Row>(sql: string, values: object): Row | undefined {
    return this.#database.prepare(sql).get(values) as Row | undefined;
  }

  #run(sql: string, values: object): Database.RunResult {
    return this.#database.prepare(sql).run(values);
  }
}
