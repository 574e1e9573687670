import { onTestFinished, vi } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { closeDatabase, getDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import type { ChatAccount } from '#main/lib/task-tools/delegation.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { silentLogger } from '#shared/logger.ts';
import type { RunRow } from '#shared/scheduled-tasks/records.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ScheduledTaskSlotClient } from '../admission/slot-client.ts';
import { AgreedAccessSeal } from '../agreed-access.ts';
import { CronService } from '../cron-service.ts';
import { CronScheduler, type CronSchedulerDeps } from '../engine/cron-scheduler.ts';
import type { TaskExecutor } from '../engine/task-runs.ts';
import { listRunLogs } from '../run-logs.ts';
import { CronTracking } from '../tracking/cron-tracking.ts';
import type { TrackingFactEvent } from '../tracking/facts.ts';

type TaskContent = Parameters<CronService['createTask']>[0]['payload'];

/** Answers a slot request with a body, or throws for an unreachable server. */
type SlotServer = (request: ApiRequest) => { status?: number; data: unknown };

export const minute = 60_000;

const endpointTraits = {
  strategyId: 'test',
  authContextMode: 'committed',
  registerNotFoundMode: 'local',
} as const;
const account = { accountId: 'account', environmentKey: 'production' };

interface SchedulerParts
  extends
    Pick<CronSchedulerDeps, 'accounts' | 'execute'>,
    Partial<Pick<CronSchedulerDeps, 'onSystemResumed' | 'slotClient'>> {
  access?: AgreedAccessSeal;
  findChatAccount?: () => ChatAccount | undefined;
  sendFact?: (fact: TrackingFactEvent) => void;
  track?: (event: TrackingEvent) => void;
}

/** Starts the scheduler on the open database, with stand-ins for models and tracking. */
export function startTestScheduler({
  access = createTestSeal(),
  findChatAccount = () => undefined,
  sendFact = () => {},
  track = () => {},
  ...parts
}: SchedulerParts) {
  const common = { now: () => Date.now(), track, log: silentLogger };
  const getClientInstanceId = (): string => 'machine:stable';
  const tracking = new CronTracking({
    ...common,
    getClientInstanceId,
    getContext: () => ({}),
    hostConditions: () => ({
      prevent_sleep_enabled: false,
      prevent_sleep_active: false,
      prevent_sleep_capability: 'supported',
      network_state: 'online',
    }),
    sessionId: 'session',
    async send(event) {
      sendFact(event);
      return true;
    },
    turnEvents: { subscribe: () => () => {} },
    interactions: { onChanged: () => () => {} },
  });
  const scheduler = new CronScheduler({
    ...common,
    onSystemResumed: () => () => {},
    slotClient: new ScheduledTaskSlotClient({
      ...common,
      getEndpoint: () => ({ ...endpointTraits, kind: 'local' }),
      getContext: () => account,
    }),
    ...parts,
    tracking,
    getClientInstanceId,
    random: () => 0.5,
  });
  const service = new CronService({
    ...common,
    scheduler,
    models: { bindCronPayloadModelExecution: async (payload) => payload },
    getPreferredModel: () => undefined,
    access,
    findChatAccount,
    conversations: { isRunning: () => false, stop: async () => {}, archive: () => {} },
  });
  service.registerModeAdmission();
  scheduler.start();
  return { scheduler, service, tracking };
}

/** Returns a function that starts the scheduler of a test user at its first call. */
export function createUserScheduler(
  asUser: <Result>(work: () => Result) => Result,
  parts: Omit<SchedulerParts, 'accounts'>,
) {
  let started: { cronScheduler: CronScheduler; cronService: CronService } | undefined;
  return () => {
    if (started) return started;
    const scope = asUser(() => captureLocalIdentityScope());
    const { scheduler, service } = startTestScheduler({
      accounts: {
        getLocalIdentityStatus: () => ({ state: 'active', scope, validUntil: null }),
        onLocalIdentityStatusChanged: () => () => {},
      },
      ...parts,
    });
    onTestFinished(() => scheduler.stop());
    started = { cronScheduler: scheduler, cronService: service };
    return started;
  };
}

export function createTestSeal(): AgreedAccessSeal {
  return new AgreedAccessSeal({
    secrets: () => ({
      encrypt: (text) => Buffer.from(text).toReversed(),
      decrypt: (bytes) => Buffer.from(bytes.toReversed()).toString(),
    }),
    log: silentLogger,
  });
}

/** Runs the scheduler on a real database and a fake clock, with stand-ins for turns and the slot service. */
export class TestScheduler {
  execute: TaskExecutor = async () => ({ status: 'ok' });
  /** Without a server, the deployment has no slot service. */
  server: SlotServer | undefined;
  /** Undefined while the account's details are unavailable. */
  accountId: string | undefined = 'account';
  readonly access = createTestSeal();
  readonly sentFacts: TrackingFactEvent[] = [];
  /** The types of the events that were reported. */
  readonly events: string[] = [];
  scheduler!: CronScheduler;
  service!: CronService;
  tracking!: CronTracking;
  #scope: LocalIdentityScope = testIdentityScope();
  readonly #folder = temporaryDirectory();
  readonly #identityChanged = new Emitter<'invalidated'>();
  readonly #resumed = new Emitter<{ asleepSince: number }>();

  constructor(start: string) {
    openTestDatabase();
    vi.useFakeTimers({ now: new Date(start), toFake: ['Date', 'setTimeout', 'clearTimeout'] });
    const signOut = followTestIdentity(() => this.#scope);
    onTestFinished(() => {
      this.scheduler.stop();
      signOut();
      vi.useRealTimers();
    });
    this.#start();
  }

  asUser<Result>(work: (service: CronService) => Result): Result {
    return runWithChatIdentityScope(this.#scope, () => work(this.service));
  }

  async create(schedule: Schedule, content: Partial<TaskContent> = {}): Promise<string> {
    const definition = {
      name: 'Report',
      schedule,
      payload: { message: 'Write it', cwd: this.#folder, ...content },
    };
    return (await this.asUser((service) => service.createTask(definition))).id;
  }

  /** Lists a task's runs and misses, oldest first. */
  runs(taskId: string): RunRow[] {
    return this.asUser(() => listRunLogs({ taskId, limit: 10_000, offset: 0 })).toReversed();
  }

  /** Describes each entry of a task's run log as "time status reason count". */
  history(taskId: string): string[] {
    return this.runs(taskId).map(({ runAt, status, error, missedCount }) =>
      [new Date(runAt).toJSON().slice(11, 16), status, error, missedCount]
        .filter(Boolean)
        .join(' '),
    );
  }

  async pass(milliseconds: number): Promise<void> {
    await vi.advanceTimersByTimeAsync(milliseconds);
  }

  /** Returns how long the engine waits before its next pass, or 0 if it has set no timer. */
  async waitForNextPass(): Promise<number> {
    const before = Date.now();
    await vi.advanceTimersToNextTimerAsync();
    return Date.now() - before;
  }

  /** Moves the wall clock, while timers stand still. */
  jump(milliseconds: number): void {
    vi.setSystemTime(Date.now() + milliseconds);
  }

  async sleep(milliseconds: number): Promise<void> {
    const asleepSince = Date.now();
    this.jump(milliseconds);
    this.#resumed.emit({ asleepSince });
    await this.pass(1000);
  }

  /** Kills the process and starts it again after a while. Nothing gets the chance to clean up. */
  async kill(downtimeMs: number): Promise<void> {
    const file = getDatabase().$client.name;
    closeDatabase();
    this.scheduler.stop();
    await this.pass(0);
    this.jump(downtimeMs);
    initDatabase({ consume: () => connectDatabase(file) });
    this.#start();
    await this.pass(1000);
  }

  async switchIdentity(name: string): Promise<void> {
    this.#scope = testIdentityScope(name);
    this.#identityChanged.emit('invalidated');
    await this.pass(1000);
  }

  #start(): void {
    const { scheduler, service, tracking } = startTestScheduler({
      accounts: {
        getLocalIdentityStatus: () => ({ state: 'active', scope: this.#scope, validUntil: null }),
        onLocalIdentityStatusChanged: this.#identityChanged.on,
      },
      onSystemResumed: this.#resumed.on,
      execute: (run) => this.execute(run),
      slotClient: this.#createSlotClient(),
      access: this.access,
      sendFact: (fact) => this.sentFacts.push(fact),
      track: ({ event_type }) => this.events.push(event_type),
    });
    this.scheduler = scheduler;
    this.service = service;
    this.tracking = tracking;
  }

  #createSlotClient(): ScheduledTaskSlotClient {
    const request = async (call: ApiRequest) => {
      const { status = 200, data } = this.server!(call);
      if (status >= 400) throw new ApiHttpError({ status, data, headers: new Headers() });
      return { status, data, headers: new Headers(), requestId: undefined };
    };
    return new ScheduledTaskSlotClient({
      getEndpoint: () =>
        this.server
          ? { ...endpointTraits, kind: 'ready', baseUrl: '' }
          : { ...endpointTraits, kind: 'local' },
      getContext: () => (this.accountId ? { ...account, accountId: this.accountId } : undefined),
      createSession: () => ({ request }),
      now: () => Date.now(),
      log: silentLogger,
    });
  }
}
