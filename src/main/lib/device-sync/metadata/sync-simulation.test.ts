import Database from '#platform/system/sqlite.ts';
import { eq } from 'drizzle-orm';
import { drizzle } from 'drizzle-orm/better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { chats } from '#main/lib/data/chats/schema.ts';
import { type AppDatabase, getDatabase, withDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import { SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION } from '#main/lib/data/sidebar/layout-documents.ts';
import {
  readSidebarPinnedSessionIds,
  writeSidebarSyncSetting,
} from '#main/lib/data/sidebar/sync-settings.ts';
import { DirectoryStore } from '#services/local-backend/directory/directory-store.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { DirectoryRow, ReportReceipt } from '#shared/device-sync/metadata-api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { openTestDatabase } from '#test/database.ts';
import { testIdentityScope } from '#test/identity.ts';
import { toPublicProjectId } from '../mobile-remote/project-ids.ts';
import { createIdempotencyStore } from '../session-sdk/idempotency.ts';
import { readReceipt } from './metadata-reports.ts';
import { DesktopMetadataSyncRepository, type ReportBatch } from './sync-repository.ts';

// Two computers and the directory, with lost, late and repeated messages, killed applications, wrong clocks and databases
// that are restored from backups. Set NUVIKWORK_SYNC_SCHEDULES to try more schedules, NUVIKWORK_SYNC_SEED to repeat one.

const scheduleCount = Number(process.env.NUVIKWORK_SYNC_SCHEDULES ?? 2000);
const firstSeed = Number(process.env.NUVIKWORK_SYNC_SEED ?? 1);
const stepCount = 80;

type Field = 'title' | 'pinned' | 'project' | 'deleted';
/** What a computer shows of an entry. */
interface Shown {
  title: string;
  pinned: boolean;
  project: string | null;
}
interface Change {
  field: Field;
  /** Tells the changes apart. */
  number: number;
}
interface RemoteChange extends Change {
  to: Computer;
  entry: Entry;
}
interface Message {
  from: Computer;
  batch: ReportBatch;
}
interface Entry {
  type: 'session' | 'session_project';
  id: string;
}

class Computer {
  readonly id: string;
  readonly entries: Entry[] = [];
  skewMs = 0;
  isOnline = true;
  database: AppDatabase;
  #repository!: DesktopMetadataSyncRepository;
  #inFlight: ReportBatch | undefined;
  #stop: Dispose = () => {};
  #backup: { database: Buffer; expected: Map<string, Shown> } | undefined;
  readonly #getTime: () => number;
  readonly #owner: LocalIdentityScope;
  /** What the user expects to see. */
  expected = new Map<string, Shown>();

  constructor(id: string, database: AppDatabase, getTime: () => number) {
    this.id = id;
    this.#getTime = getTime;
    this.database = database;
    this.#owner = testIdentityScope(id);
    this.start();
    this.create('session_project');
    this.create('session');
  }

  run<Result>(work: () => Result): Result {
    return withDatabase(this.database, work as () => never) as Result;
  }

  /** Starts the application, after a kill or for the first time. */
  start(): void {
    this.#inFlight = undefined;
    this.#stop();
    this.run(() => {
      const scope = {
        authority: 'test',
        userId: 'owner',
        orgId: null,
        identityKey: this.#owner.identityKey,
        industry: 'standard',
        namespace: 'standard',
        isolated: true,
        authorizationId: '',
        deviceId: this.id,
      };
      const now = (): number => this.#getTime() + this.skewMs;
      const fail = (error: unknown): never => {
        throw error;
      };
      this.#repository = new DesktopMetadataSyncRepository({ scope, now, onCaptureFailed: fail });
      this.#repository.register();
      this.#repository.recheckScope();
      this.#stop = this.#repository.startCapture();
    });
  }

  stop(): void {
    this.run(this.#stop);
  }

  /** Makes a backup, or goes back to the last one. */
  restore(): void {
    if (this.#backup) {
      this.run(this.#stop);
      this.#stop = () => {};
      this.database.$client.close();
      this.database = openCopy(this.#backup.database);
      this.expected = structuredClone(this.#backup.expected);
      this.start();
    } else {
      const database = this.database.$client.serialize();
      this.#backup = { database, expected: structuredClone(this.expected) };
    }
  }

  create(type: Entry['type']): void {
    const id = `${this.id}-${this.entries.length}-${type}`;
    const { identityKey } = this.#owner;
    this.run(() => {
      const database = getDatabase();
      const project = { id, name: '0', icon: 'folder', iconColor: 'gray', identityKey };
      const isTask = type === 'session';
      const statement = isTask
        ? database.insert(chats).values({ id, name: '0', identityKey })
        : database.insert(localProjects).values(project);
      runMetadataWrite(database, isTask ? 'chats' : 'localProjects', statement);
    });
    this.entries.push({ type, id });
    this.expected.set(id, { title: '0', pinned: false, project: null });
  }

  change(entry: Entry, { field, number }: Change): void {
    const shown = this.expected.get(entry.id);
    if (!shown) return;
    this.run(() => {
      const database = getDatabase();
      const write = (values: object): void => {
        const isTask = entry.type === 'session';
        const table = isTask ? chats : localProjects;
        const statement = database.update(table).set(values).where(eq(table.id, entry.id));
        runMetadataWrite(database, isTask ? 'chats' : 'localProjects', statement);
      };
      if (field === 'deleted') {
        write({ deletedAt: new Date() });
        this.expected.delete(entry.id);
      } else if (field === 'title') {
        shown.title = String(number);
        write({ name: shown.title });
      } else if (entry.type === 'session' && field === 'pinned') {
        shown.pinned = !shown.pinned;
        const pinned = [...this.expected].filter(([, other]) => other.pinned);
        this.#writePins(pinned.map(([id]) => id));
      } else if (entry.type === 'session') {
        const id = this.entries[0]!.id;
        shown.project = shown.project === null ? toPublicProjectId(id) : null;
        write({ localProjectId: shown.project && id });
      }
    });
  }

  /** Carries out what the user asks for at the other computer. A repeat has no further effect. */
  changeFor({ entry, ...change }: RemoteChange): void {
    this.run(() => {
      const answers = createIdempotencyStore(this.#owner);
      const key = String(change.number);
      if (answers.get('update', key)) return;
      this.change(entry, change);
      const createdAt = new Date(this.#getTime()).toISOString();
      const times = { createdAt, updatedAt: createdAt };
      answers.put({ scope: 'update', key, fingerprint: '', response: {}, ...times });
    });
  }

  send(limit: number): Message | undefined {
    if (!this.isOnline) return undefined;
    return this.run(() => {
      while (this.#repository.capturePage());
      // The request has taken too long. It may still arrive.
      if (this.#inFlight) this.#repository.settle(this.#inFlight, []);
      this.#inFlight = this.#repository.claim(limit);
      return this.#inFlight && { from: this, batch: this.#inFlight };
    });
  }

  receive(batch: ReportBatch, receipts: readonly ReportReceipt[]): void {
    if (batch !== this.#inFlight) return;
    this.#inFlight = undefined;
    const outcomes = batch.operations.map(({ item }, index) => readReceipt(item, receipts[index]));
    this.run(() => this.#repository.settle(batch, outcomes));
  }

  compare(list: (type: Entry['type']) => DirectoryRow[]): void {
    if (!this.isOnline || this.#inFlight) return;
    this.run(() => {
      while (this.#repository.capturePage());
      if (!this.#repository.isAuditDue()) return;
      let differences = 0;
      for (const type of ['session_project', 'session'] as const) {
        const rows = list(type);
        const ids = rows.map(({ id }) => id);
        differences += this.#repository.reconcile(type, rows);
        differences += this.#repository.reconcileMissing(type, ids);
      }
      if (differences === 0) this.#repository.finishAudit();
    });
  }

  /** Reads from the tables what the user sees. */
  read(): Map<string, Shown> {
    return this.run(() => {
      const ids = this.entries.map(({ id }) => id);
      const pinned = readSidebarPinnedSessionIds(this.#owner, ids);
      const rows = getDatabase().$client.prepare(
        `SELECT id, name AS title, local_project_id AS project FROM chats
         WHERE deleted_at IS NULL AND identity_key = $identityKey
         UNION ALL SELECT id, name, NULL FROM local_projects
         WHERE deleted_at IS NULL AND identity_key = $identityKey`,
      );
      const found = rows.all({ identityKey: this.#owner.identityKey }) as (Shown & {
        id: string;
      })[];
      return new Map(
        found.map(({ id, title, project }) => {
          const shown = { title, project: project && toPublicProjectId(project) };
          return [id, { ...shown, pinned: pinned.has(id) }];
        }),
      );
    });
  }

  /** The connection is back. */
  reconnect(): void {
    this.isOnline = true;
    this.start();
    this.run(() => this.#repository.retryNow());
  }

  isSettled(): boolean {
    return this.run(
      () => this.#repository.nextDueAt() === undefined && !this.#repository.isAuditDue(),
    );
  }

  #writePins(pinnedTaskIds: string[]): void {
    writeSidebarSyncSetting(this.#owner, 'sidebarTaskLayout', {
      schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
      pinnedByScope: { default: { pinnedTaskIds } },
    });
  }
}

class World {
  readonly #random: () => number;
  readonly #directory: DirectoryStore;
  readonly #identityId: string;
  readonly #computers: Computer[];
  #time = Date.UTC(2026, 0);
  #changes = 0;
  /** Messages on their way, which may arrive late, twice or never. */
  readonly #wire: Message[] = [];
  readonly #repeats: RemoteChange[] = [];

  constructor(seed: number, databases: readonly AppDatabase[], directory: DirectoryStore) {
    this.#random = createRandom(seed);
    this.#directory = directory;
    this.#identityId = String(seed);
    const getTime = (): number => this.#time;
    this.#computers = databases.map(
      (database, index) => new Computer(`${seed}-${index}`, database, getTime),
    );
    for (const computer of this.#computers)
      if (this.#chance(0.5)) computer.skewMs = this.#pickSkew();
  }

  step(): void {
    this.#time += Math.floor(this.#random() * 3000);
    const computer = this.#pick(this.#computers);
    const dice = this.#random();
    if (dice < 0.2) this.#change(computer);
    else if (dice < 0.45) this.#send(computer);
    else if (dice < 0.75) this.#deliver(false);
    else if (dice < 0.88) this.#compare(computer);
    else if (dice < 0.92) computer.start();
    else if (dice < 0.95) computer.isOnline = !computer.isOnline;
    else if (dice < 0.97) computer.skewMs = this.#pickSkew();
    else if (dice < 0.98) computer.restore();
    else this.#repeat();
  }

  /** Lets the network work until nothing is open. Returns what everybody sees, and what the users expect. */
  finish(): Record<'listed' | 'onComputers' | 'expected', object> & { isSettled: boolean } {
    for (const computer of this.#computers) computer.reconnect();
    while (this.#repeats.length > 0) this.#repeat();
    const isSettled = (): boolean => this.#computers.every((computer) => computer.isSettled());
    for (let round = 0; round < 8 && !isSettled(); round++) {
      // The clocks stay wrong for longer.
      this.#time += 1000;
      for (const computer of this.#computers) this.#send(computer);
      while (this.#wire.length > 0) this.#deliver(true);
      for (const computer of this.#computers) this.#compare(computer);
    }
    const listed = this.#directory.list(this.#identityId).map((row) => {
      const { id, name: title, pinned, session_project_id: project = null } = row;
      return [id, { title, pinned, project }] as const;
    });
    const collect = (read: (computer: Computer) => Iterable<readonly [string, Shown]>): object =>
      Object.fromEntries(
        this.#computers
          .flatMap((computer) => [...read(computer)])
          .map(([id, entry]) => [id.endsWith('project') ? toPublicProjectId(id) : id, entry]),
      );
    return {
      listed: Object.fromEntries(listed),
      onComputers: collect((computer) => computer.read()),
      expected: collect(({ expected }) => expected),
      isSettled: isSettled(),
    };
  }

  /** Ends the applications and returns their databases. */
  stop(): AppDatabase[] {
    return this.#computers.map((computer) => {
      computer.stop();
      return computer.database;
    });
  }

  #change(computer: Computer): void {
    const fields = ['title', 'title', 'pinned', 'pinned', 'project', 'deleted'] as const;
    const change = { field: this.#pick(fields), number: ++this.#changes };
    if (this.#chance(0.1)) return computer.create('session');
    if (this.#chance(0.5)) return computer.change(this.#pick(computer.entries), change);
    const other = this.#computers.find((candidate) => candidate !== computer)!;
    // The page says that the other computer is off.
    if (!other.isOnline || change.field === 'deleted') return;
    const remote = { to: other, entry: this.#pick(other.entries), ...change };
    other.changeFor(remote);
    // A lost answer is repeated.
    if (this.#chance(0.3)) this.#repeats.push(remote);
  }

  #send(computer: Computer): void {
    const message = computer.send(3);
    if (message) this.#wire.push(message);
  }

  #deliver(isReliable: boolean): void {
    const index = Math.floor(this.#random() * this.#wire.length);
    const message = this.#wire[index];
    if (!message) return;
    if (isReliable || !this.#chance(0.2)) this.#wire.splice(index, 1);
    if (!isReliable && this.#chance(0.15)) return;
    const { from, batch } = message;
    const items = batch.operations.map(({ item }) => item);
    const receipts = this.#directory.report(this.#identityId, from.id, items);
    if (isReliable || this.#chance(0.75)) from.receive(batch, receipts);
  }

  #compare(computer: Computer): void {
    const page = { after: '', limit: 100 };
    computer.compare((type) =>
      this.#directory.listOfDevice(this.#identityId, computer.id, type, page),
    );
  }

  #repeat(): void {
    const change = this.#repeats.shift();
    change?.to.changeFor(change);
  }

  #chance(part: number): boolean {
    return this.#random() < part;
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.#random() * items.length)]!;
  }

  /** The clocks are up to five minutes wrong. */
  #pickSkew(): number {
    return Math.round((this.#random() - 0.5) * 600_000);
  }
}

test(`no schedule loses, doubles or resurrects an entry`, { timeout: 3_600_000 }, () => {
  openTestDatabase();
  const template = readSmallDatabase(getDatabase().$client);
  const directory = new DirectoryStore();
  onTestFinished(() => directory.close());
  let databases: AppDatabase[] = [];
  for (let seed = firstSeed; seed < firstSeed + scheduleCount; seed++) {
    // Opening a database takes as long as a schedule, so each pair serves for several.
    if ((seed - firstSeed) % 100 === 0) {
      for (const { $client } of databases) $client.close();
      databases = [openCopy(template), openCopy(template)];
    }
    const world = new World(seed, databases, directory);
    for (let step = 0; step < stepCount; step++) world.step();
    const { expected, ...actual } = world.finish();
    databases = world.stop();
    const ideal = { listed: expected, onComputers: expected, isSettled: true };
    expect({ seed, ...actual }).toEqual({ seed, ...ideal });
  }
});

/** Returns the database without the tables that play no part here, which makes copies faster. */
function readSmallDatabase(client: Database.Database): Buffer {
  const tables = client
    .prepare<[], string>(
      `SELECT name FROM pragma_table_list WHERE schema = 'main' AND type IN ('table', 'virtual')
         AND name NOT LIKE 'sqlite%' AND name NOT LIKE 'desktop_metadata%'
         AND name NOT IN ('app_settings', 'chats', 'local_projects', 'projects', 'scheduled_tasks',
           'session_operation_results', 'sub_chats', 'task_run_logs')`,
    )
    .pluck()
    .all();
  client.pragma('foreign_keys = OFF');
  for (const table of tables) client.exec(`DROP TABLE "${table}"`);
  // A copy in memory cannot have a write-ahead log.
  client.pragma('journal_mode = DELETE');
  client.exec('VACUUM');
  return client.serialize();
}

function openCopy(database: Buffer): AppDatabase {
  const client = new Database(database);
  client.pragma('foreign_keys = ON');
  return drizzle({ client });
}

function createRandom(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}
