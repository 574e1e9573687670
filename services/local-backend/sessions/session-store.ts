import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import {
  SESSION_METHOD,
  type SessionEvent,
  type SessionStatus,
} from '#shared/cloud-sessions/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { moveFile, readJsonFile, writePrivateFile } from '../core/private-file.ts';
import { EventLog } from './event-log.ts';
import type { SessionLog } from './runner.ts';
import { type SessionRecord, sessionRecordSchema } from './session-record.ts';
import { isTurnEvent, TurnState } from '#shared/cloud-sessions/turn-state.ts';

const recordFile = 'record.json';
/** Says which session was in the folder, as long as something of it may be left. */
const deletedRecordFile = 'deleted.json';

/** The writes of the store. Tests end them at any point, as a killed process does. */
export interface SessionFiles {
  append: (file: string, text: string, isDurable: boolean) => void;
  replace: (file: string, text: string) => void;
}

const realFiles: SessionFiles = {
  append: (file, text, flush) => appendFileSync(file, text, { mode: 0o600, flush }),
  replace: writePrivateFile,
};

/** A session's record and log. The log says what has happened, and the record follows it. */
export class Session implements SessionLog {
  #turn = new TurnState();
  readonly #folder: string;
  readonly #files: SessionFiles;
  readonly #onChange: (before: SessionRecord, session: Session) => void;
  readonly #deletion = new AbortController();
  #record: SessionRecord;
  #log: EventLog | undefined;

  constructor(
    folder: string,
    record: SessionRecord,
    files: SessionFiles,
    onChange: (before: SessionRecord, session: Session) => void,
  ) {
    this.#folder = folder;
    this.#record = record;
    this.#files = files;
    this.#onChange = onChange;
  }

  get record(): SessionRecord {
    return this.#record;
  }

  /** Opened at the first use, because most sessions are only listed. */
  get log(): EventLog {
    this.#log ??= new EventLog({
      file: this.#logFile,
      append: this.#files.append,
      isRelevant: isTurnEvent,
      onEvent: (event) => this.#turn.note(event),
    });
    return this.#log;
  }

  get #logFile(): string {
    return path.join(this.#folder, 'events.jsonl');
  }

  get turn(): TurnState {
    // Opening the log fills the state.
    return this.log && this.#turn;
  }

  get status(): SessionStatus {
    return this.#log ? this.#turn.status : this.record.status;
  }

  get lastSeqId(): number {
    return this.log.lastSeqId;
  }

  /** Aborts when the session is deleted. */
  get deleted(): AbortSignal {
    return this.#deletion.signal;
  }

  append(message: object, { turnId }: { turnId?: string } = {}): SessionEvent {
    this.deleted.throwIfAborted();
    const { log, turn } = this;
    const { id, method, params } = message as Partial<SessionEvent>;
    const isPrompt = method === SESSION_METHOD.prompt;
    const known = isPrompt && turn.prompts.get(String(id));
    if (known) return JSON.parse(log.read(known - 1)[0]!) as SessionEvent;
    // The start looks only at the logs of sessions whose record says that a turn is running.
    if (isPrompt) this.#setStatus('running');
    const owned = isRecord(params) && { params: { ...params, sessionId: this.record.id } };
    const event = log.append(
      { ...message, ...owned },
      turnId ?? (isPrompt ? String(id) : (turn.turnId ?? null)),
    );
    try {
      this.followLog();
    } catch (error) {
      // The event is stored, so a caller that repeated it would store it twice.
      console.error('Local services: Failed to update the record of a session.', error);
    }
    return event;
  }

  /** Makes the record agree with the log. */
  followLog(): void {
    const { status } = this.turn;
    if (status === this.record.status) return;
    this.#setStatus(status, this.record.unreadCount + Number(status !== 'running'));
  }

  #setStatus(status: SessionStatus, unreadCount = this.record.unreadCount): void {
    this.update({ status, unreadCount, updatedAt: new Date().toISOString() });
  }

  update(change: Partial<SessionRecord>): void {
    const before = this.#record;
    const changed = { ...before, ...change };
    this.#files.replace(path.join(this.#folder, recordFile), JSON.stringify(changed, null, 2));
    this.#record = changed;
    this.#onChange(before, this);
  }

  /** Forgets all events, so that a session can go on for years. Throws while a turn is running. */
  clearLog(): void {
    if (this.turn.turnId !== undefined) throw new Error('A turn is running');
    rmSync(this.#logFile, { force: true });
    this.#log = undefined;
    this.#turn = new TurnState();
    this.update({ eventStreamId: randomUUID() });
  }

  delete(): void {
    this.#deletion.abort();
    // Renaming works on a full disk too.
    moveFile(path.join(this.#folder, recordFile), path.join(this.#folder, deletedRecordFile));
  }
}

interface Options {
  folder: string;
  files?: SessionFiles;
  /** Called after a record has changed, with its earlier state. */
  onChange?: (before: SessionRecord, session: Session) => void;
}

/** Stores the sessions of all identities, each in a folder of its own. */
export class SessionStore {
  readonly #options: Options;
  readonly #folder: string;
  readonly #sessions = new Map<string, Session>();
  /** The sessions that an earlier process has begun to delete. */
  readonly deleted: readonly SessionRecord[] = [];

  constructor(options: Options) {
    this.#options = options;
    this.#folder = path.join(options.folder, 'sessions');
    if (!existsSync(this.#folder)) return;
    const deleted: SessionRecord[] = [];
    for (const name of readdirSync(this.#folder)) {
      const folder = path.join(this.#folder, name);
      const read = (file: string): SessionRecord | undefined => {
        const record = sessionRecordSchema.safeParse(readJsonFile(path.join(folder, file))).data;
        return record?.id === name ? record : undefined;
      };
      const file = path.join(folder, recordFile);
      const record = read(recordFile);
      const deletedRecord = record ? undefined : read(deletedRecordFile);
      if (record) this.#open(folder, record);
      else if (existsSync(file))
        console.error(`Local services: ${file} is damaged; repair or delete it.`);
      else if (deletedRecord) deleted.push(deletedRecord);
      // A killed process has left a session that nobody knows yet.
      else rmSync(folder, { recursive: true, force: true });
    }
    this.deleted = deleted;
  }

  /** Returns all sessions, or those of one identity. */
  list(identityId?: string): Session[] {
    const sessions = [...this.#sessions.values()];
    return identityId === undefined
      ? sessions
      : sessions.filter(({ record }) => record.identityId === identityId);
  }

  find(identityId: string, id: string | undefined): Session | undefined {
    const session = this.#sessions.get(id ?? '');
    return session?.record.identityId === identityId ? session : undefined;
  }

  create(
    fields: Pick<SessionRecord, 'identityId' | 'creationKey' | 'name'> & Partial<SessionRecord>,
  ): Session {
    const now = new Date().toISOString();
    const record: SessionRecord = {
      id: randomUUID(),
      eventStreamId: randomUUID(),
      status: 'idle',
      isPinned: false,
      unreadCount: 0,
      createdAt: now,
      updatedAt: now,
      ...fields,
    };
    const folder = path.join(this.#folder, record.id);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const session = this.#open(folder, record);
    try {
      session.update({});
    } catch (error) {
      this.#sessions.delete(record.id);
      throw error;
    }
    return session;
  }

  /** Hides the session for good. Its log remains until `removeDeleted` is called. */
  delete(session: Session): void {
    this.#sessions.delete(session.record.id);
    session.delete();
  }

  removeDeleted({ id }: SessionRecord): void {
    rmSync(path.join(this.#folder, id), { recursive: true, force: true });
  }

  #open(folder: string, record: SessionRecord): Session {
    const { files = realFiles, onChange = () => {} } = this.#options;
    const session = new Session(folder, record, files, onChange);
    this.#sessions.set(record.id, session);
    return session;
  }
}
