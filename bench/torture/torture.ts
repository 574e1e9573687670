import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  symlinkSync,
} from 'node:fs';
import path from 'node:path';
import { requireTestProgram } from '#test/programs.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { Device, exitCode, killProcess, type RunningProcess } from '../../e2e/device.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { Applications } from './applications.ts';
import { BackgroundTasks } from './background-tasks.ts';
import { Connector } from './connector.ts';
import { Conversation } from './conversation.ts';
import { DataImport } from './data-import.ts';
import { Dictation } from './dictation.ts';
import { Feedback } from './feedback.ts';
import { InstalledDevice, isApplication } from './installed-device.ts';
import { Memory } from './memory.ts';
import { Phone } from './phone.ts';
import { Plugins } from './plugins.ts';
import { Random } from './random.ts';
import { Schedules } from './schedules.ts';
import { checkWords, type Engine, Script } from './script.ts';
import { SecondComputer } from './second-computer.ts';
import { SlackUser } from './slack-user.ts';
import { SmallDisk } from './small-disk.ts';
import { readStoredData, type StoredData } from './stored-data.ts';
import { isUpdater, Updates } from './updates.ts';

/** The failures to inject. With "start" the application is killed twice, the second time during start-up. */
export const accidents = [
  'application',
  'start',
  'quit',
  'browser',
  'services',
  'network',
  'account',
  'engine',
  'child',
] as const;

type Accident = (typeof accidents)[number] | 'disk' | 'updater';

/** What people can do beside their conversations. */
const kindsOfWork = {
  applications: (deps: ActorDeps) => new Applications(deps),
  'background-tasks': (deps: ActorDeps) => new BackgroundTasks(deps),
  dictation: (deps: ActorDeps) => new Dictation(deps),
  feedback: (deps: ActorDeps) => new Feedback(deps),
  import: (deps: ActorDeps) => new DataImport(deps),
  phone: (deps: ActorDeps) => new Phone(deps),
  'second-computer': (deps: ActorDeps) => new SecondComputer(deps),
  /** All work is then done in an installed copy. */
  updates: (deps: ActorDeps) => new Updates(deps),
} satisfies Record<string, (deps: ActorDeps) => Actor>;

export type Work = keyof typeof kindsOfWork;
export const allWork = Object.keys(kindsOfWork) as Work[];

interface TortureOptions {
  /** The same seed repeats the same choices, though not their exact timing. */
  seed: number;
  /** For the accident "disk" the process must be allowed to mount one. */
  accidents: Accident[];
  /** The work that is done beside the conversations, schedules, connectors and plugins. */
  work: readonly Work[];
  /** The longest time that the users work before each failure. */
  longestWork: number;
  /** No more accidents happen after this time. */
  endsAt?: number;
  say: (text: string) => void;
}

const echoServer = path.resolve(import.meta.dirname, '../../src/main/lib/mcp/test/echo-server.mjs');
/** What is expected to stay in the temporary directory: the start-up diagnostics, and what OpenCode unpacks once. */
const keptFiles = /^(?:devizovev-userdata-diagnostics\.log|opencode|\.bun-0-\w+\.(?:node|so))$/;

/** The folder of a background task's socket, which is there while its agent starts. */
const agentSocket = /^nuvikwork-[\da-f-]{36}$/;

/** The temporary files of atomic writes and downloads. The browser keeps its own in its profile. */
const unfinishedWrite = /^(?!.*\/browser\/).*\.(?:tmp|part)\b/;

/** Background tasks go on without the application. */
const isServices = ({ command }: RunningProcess): boolean =>
  command.includes('/local-backend/') || command.includes('services/tasks/');
const isBrowser = ({ command }: RunningProcess): boolean => command.includes('chrom');
const isEngine = ({ command }: RunningProcess): boolean => command.includes('opencode');
/** Returns whether this is the browser's main process rather than one of its children. */
const isMainBrowser = ({ command }: RunningProcess): boolean =>
  command.includes('--remote-debugging-pipe') && !command.includes('--type=');

/** Simulates users who keep working while accidents happen. Throws as soon as any data is lost. */
export class Torture {
  readonly #options: TortureOptions;
  readonly #device: Device;
  readonly #random: Random;
  readonly #engineUser: Actor;
  /** Works only in the other account. */
  readonly #otherAccountUser: Conversation;
  readonly #actors: Actor[];
  #disk: SmallDisk | undefined;
  #accidentCount = 0;
  #hasUsedSandbox = false;

  constructor(options: TortureOptions) {
    this.#options = options;
    this.#random = new Random(options.seed);
    this.#device = options.work.includes('updates') ? new InstalledDevice() : new Device();
    const deps = { device: this.#device, random: this.#random, script: new Script(this.#random) };
    const converse = (name: string, engine: Engine = 'main'): Conversation =>
      new Conversation({ ...deps, name, engine, isImpatient: name === 'Cleo' });
    this.#engineUser = converse('Dora', 'opencode');
    this.#otherAccountUser = converse('Eve');
    this.#actors = [
      ...['Ada', 'Bo', 'Cleo'].map((name) => converse(name)),
      new SlackUser(deps),
      new Schedules(deps),
      new Memory(deps),
      new Connector(deps),
      new Plugins(deps),
      ...options.work.map((kind) => kindsOfWork[kind](deps)),
    ];
  }

  /** Returns what was done meanwhile. */
  async run(): Promise<string> {
    try {
      await this.#begin();
      const { accidents: planned, endsAt = Infinity } = this.#options;
      for (const accident of planned) {
        if (Date.now() > endsAt) break;
        await this.#workUntil(() => {
          this.#accidentCount += 1;
          this.#options.say(`${this.#accidentCount} ${accident}`);
          return this.#cause[accident]();
        });
      }
      await this.#finish();
      const work = this.#actors.map((actor) => actor.describe()).join(', ');
      return `${this.#accidentCount} accidents: ${work}`;
    } catch (error) {
      const explanation = this.#explain(error);
      this.#options.say(explanation);
      throw new Error(explanation, { cause: error });
    } finally {
      for (const actor of this.#actors) await actor.dispose?.();
      this.#disk?.dispose();
      await this.#device.dispose();
    }
  }

  /** Keeps what the programs said and stored, and says what has happened and where to look. */
  #explain(error: unknown): string {
    const { accidents: planned, seed, work } = this.#options;
    const last = planned[this.#accidentCount - 1] ?? 'none';
    const folder = path.resolve(`dist/failed/torture-${seed}`);
    let kept = `The logs and the stored data are in ${folder}`;
    try {
      this.#device.keepLogs(folder);
      const data = path.join(this.#device.userData, 'data');
      cpSync(data, path.join(folder, 'data'), { recursive: true });
    } catch (problem) {
      kept += `, except what could not be copied: ${errorMessage(problem)}`;
    }
    const when = `Failed after ${this.#accidentCount} accidents (the last: ${last}) with ${work.join(', ')}`;
    return [when, errorMessage(error), kept].join('\n');
  }

  async #begin(): Promise<void> {
    const { home, rpc } = this.#device;
    if (this.#options.accidents.includes('disk')) this.#disk = new SmallDisk(home);
    this.#installEngine();
    for (const actor of this.#actors) await actor.prepare?.();
    await this.#device.startServices();
    // The first start does the most work, so it has the most to leave half done.
    await this.#killStart();
    await this.#startNext(() => this.#device.startApplication());
    await this.#device.signIn();
    await rpc.agent.setMode.mutate({ mode: 'full_access' });
    await rpc.sandbox.setEnabled.mutate({ enabled: true });
    const config = { command: process.execPath, args: [echoServer, 'stubborn'] };
    await rpc.mcp.createCustomMcpServer.mutate({ serverName: 'echo', config });
    await this.#beginOnEngine();
    for (const actor of this.#actors) await actor.begin();
    this.#actors.push(this.#engineUser);
  }

  #installEngine(): void {
    const directory = path.join(this.#device.home, '.opencode/bin');
    const skip = (hint: unknown): never => {
      throw new Error(String(hint));
    };
    mkdirSync(directory, { recursive: true });
    const program = requireTestProgram('opencode-linux-x64/bin/opencode', { skip });
    symlinkSync(program, path.join(directory, 'opencode'));
  }

  /** A conversation stays on the engine on which it began. */
  async #beginOnEngine(): Promise<void> {
    const { engines, settings } = this.#device.rpc;
    const modelKey = 'standard';
    // Scripted answers have no signed thinking, which the strict test gateway would demand back.
    await settings.setModelPreference.mutate({ modelLevel: modelKey, thinkingLevel: 'off' });
    await engines.choose.mutate({ modelKey, engine: 'opencode' });
    await this.#engineUser.begin();
    await engines.choose.mutate({ modelKey, engine: 'dovri-cli' });
  }

  /** Injects the failure while everybody is busy. */
  async #workUntil(accident: () => Promise<void>): Promise<void> {
    const end = new AbortController();
    const failures: unknown[] = [];
    const work = this.#actors.map((actor) =>
      actor.use(end.signal).catch((error: unknown) => {
        if (!end.signal.aborted) failures.push(error);
      }),
    );
    // Some accidents follow the last one before the application has recovered.
    const isSoon = this.#random.next() < 0.3;
    await delay(
      isSoon ? this.#random.between(0, 100) : this.#random.between(100, this.#options.longestWork),
    );
    end.abort();
    if (failures.length > 0) throw failures[0];
    await accident();
    await Promise.all(work);
  }

  readonly #cause: Record<Accident, () => Promise<void>> = {
    application: async () => {
      this.#device.crash();
      await this.#restart();
    },
    start: async () => {
      this.#device.crash();
      await this.#startNext(() => this.#killStart());
      await this.#restart();
    },
    quit: async () => {
      await this.#quit();
      await this.#restart();
    },
    browser: async () => {
      this.#killOne(isMainBrowser);
      await this.#reconnect();
    },
    services: () => this.#device.crashServices(),
    /** Nothing answers for a while, and open connections to the outside are lost. */
    network: async () => {
      this.#device.signalServices('SIGSTOP');
      for (const actor of this.#actors) actor.disconnect?.();
      await delay(this.#random.between(100, 3000));
      this.#device.signalServices('SIGCONT');
    },
    /** The user works in another account for a while. Both changes interrupt what is running. */
    account: async () => {
      await this.#switchAccount('biz');
      await this.#otherAccountUser.begin();
      await delay(this.#random.between(0, 2000));
      const { chats, cron } = this.#device.rpc;
      const tasks = await chats.listRecent.query({ limit: 100 });
      const names = [...tasks, ...(await cron.list.query())].map(({ name }) => name);
      if (names.length > 1) throw new Error(`Another account sees “${names.join('”, “')}”`);
      await this.#switchAccount('c');
    },
    engine: async () => this.#killOne(isEngine),
    updater: async () => this.#killOne(isUpdater),
    child: async () =>
      this.#killOne((one) => !isServices(one) && !isApplication(one) && !isBrowser(one)),
    /** Everybody goes on for a while, though much fails. Sometimes the application dies before there is space again. */
    disk: async () => {
      this.#disk?.fill();
      const filledAt = Date.now();
      const end = AbortSignal.timeout(this.#random.between(500, 3000));
      await Promise.all(this.#actors.map((actor) => actor.use(end).catch(() => {})));
      const dies = this.#random.next() < 0.5;
      if (dies) this.#device.crash();
      this.#disk?.free();
      for (const actor of this.#actors) actor.noteFullDisk?.(filledAt);
      if (dies) await this.#restart();
      else await this.#reconnect();
    },
  };

  /** Chooses another identity of the user in the account menu, and agrees to stop what is running. */
  async #switchAccount(target: 'c' | 'biz'): Promise<void> {
    const { auth } = this.#device.rpc;
    const identities = await auth.listIdentities.query();
    const { identity } = identities.find((one) => one.identity.target === target)!;
    for (;;) {
      await auth.stopIdentitySwitchTasks.mutate();
      try {
        await auth.switchIdentity.mutate(identity);
        return;
      } catch (error) {
        // Somebody else has started a task meanwhile, for example from Slack.
        if (errorMessage(error) !== 'IDENTITY_SWITCH_TASKS_RUNNING') throw error;
      }
    }
  }

  async #killStart(): Promise<void> {
    this.#device.launch();
    await delay(this.#random.between(0, 1500));
    this.#device.crash();
  }

  /** Waits for the page. The application exits when its browser crashes too often. */
  async #reconnect(): Promise<void> {
    const { application } = this.#device;
    await Promise.race([this.#device.connect(), exitCode(application)]);
    if (application.exitCode !== null) await this.#restart();
  }

  #killOne(isMeant: (one: RunningProcess) => boolean): void {
    const found = this.#device.processes().filter(isMeant);
    if (found.length > 0) killProcess(this.#random.pick(found).pid);
  }

  async #quit(): Promise<void> {
    const code = await this.#device.quit();
    if (code !== 0) throw new Error(`The application has ended with ${code}`);
  }

  async #restart(): Promise<void> {
    await this.#startNext(() => this.#device.startApplication());
    const files = this.#temporaryFiles().filter((name) => !agentSocket.test(name));
    if (files.length > 1) throw new Error(`Temporary files stay behind: ${files.join(' ')}`);
    // Some people use the sandbox, and some do not.
    const enabled = this.#random.next() < 0.7 || !this.#hasUsedSandbox;
    await this.#device.rpc.sandbox.setEnabled.mutate({ enabled });
  }

  /** Starts the application while the last one's browser and helpers may still be ending. */
  async #startNext(start: () => Promise<void>): Promise<void> {
    await exitCode(this.#device.application);
    const rest = this.#findRest();
    this.#checkStoredData();
    await Promise.all([this.#waitForEnd(rest), start()]);
  }

  /** Checks that an application that has just ended, cleanly or not, kept all data. */
  #checkStoredData(): StoredData {
    const endedAt = Date.now();
    const stored = readStoredData(this.#device.home, this.#device.userData);
    for (const actor of [...this.#actors, this.#otherAccountUser]) actor.check(stored, endedAt);
    checkWords([...stored.conversations.values()].flatMap(({ answers }) => answers));
    const readLines = (name: string): string[] =>
      stored.files
        .filter((file) => path.basename(file) === name)
        .flatMap((file) => readFileSync(file, 'utf8').split('\n'))
        .filter(Boolean);
    const ownNamespace = readlinkSync('/proc/self/ns/pid');
    this.#hasUsedSandbox ||= readLines('namespaces').some((one) => one !== ownNamespace);
    const calls = readLines('calls');
    if (new Set(calls).size < calls.length) throw new Error(`A tool ran twice: ${calls.join(' ')}`);
    return stored;
  }

  /** Returns all processes that belong to the application. */
  #findRest(): RunningProcess[] {
    return this.#device.processes().filter((one) => !isServices(one) && !isUpdater(one));
  }

  async #waitForEnd(processes: readonly RunningProcess[]): Promise<void> {
    const pids = new Set(processes.map(({ pid }) => pid));
    const deadline = Date.now() + 10_000;
    for (;;) {
      const rest = this.#device.processes().filter(({ pid }) => pids.has(pid));
      if (rest.length === 0) return;
      if (Date.now() > deadline) {
        const commands = rest.map(({ command }) => command.slice(0, 300));
        throw new Error(`Processes stay behind:\n${commands.join('\n')}`);
      }
      await delay(50);
    }
  }

  /** Lets everybody finish, then checks that only their data remains. */
  async #finish(): Promise<void> {
    let stored = await this.#finishWork();
    // Killed services forget what the model should say, so a short run may have had no command yet.
    for (let attempt = 0; attempt < 5 && !this.#hasUsedSandbox; attempt++) {
      await this.#restart();
      await this.#actors[0]!.use(AbortSignal.timeout(1000));
      stored = await this.#finishWork();
    }
    if (!this.#hasUsedSandbox) throw new Error('No command has succeeded in the sandbox');
    for (const actor of this.#actors) actor.checkResult?.(stored);
    await this.#waitForEnd(this.#findRest());
    // Nothing needs the services of an installed copy any more.
    if (this.#device instanceof InstalledDevice) await this.#waitForEnd(this.#device.processes());
    await this.#checkUnfinishedWrites(stored);
    const locks = readdirSync(this.#device.userData).filter((name) => name.startsWith('Singleton'));
    const ofServices = readdirSync(this.#device.servicesFolder, { recursive: true }).map(String);
    const files = [
      ...this.#temporaryFiles(),
      ...locks,
      ...ofServices.filter((name) => name.endsWith('.tmp')),
    ];
    if (files.length > 0) throw new Error(`Files stay behind: ${files.join(' ')}`);
  }

  /** Quits the application once everything has come to its end, and returns what it has stored. */
  async #finishWork(): Promise<StoredData> {
    const deadline = Date.now() + 120_000;
    // Messages that could not be accepted come again with the next connection.
    for (const actor of this.#actors) actor.disconnect?.();
    for (const actor of this.#actors) {
      while (!(await actor.isDone())) {
        if (Date.now() > deadline) throw new Error(`Work does not end: ${actor.describe()}`);
        await delay(100);
      }
    }
    await this.#quit();
    return this.#checkStoredData();
  }

  /** Expects the next start to remove what killed processes have left half written. */
  async #checkUnfinishedWrites({ files }: StoredData): Promise<void> {
    let unfinished = files.filter((file) => unfinishedWrite.test(file));
    if (unfinished.length === 0) return;
    await this.#device.startApplication();
    const deadline = Date.now() + 60_000;
    while (unfinished.length > 0) {
      if (Date.now() > deadline)
        throw new Error(`Files stay half written: ${unfinished.join(' ')}`);
      await delay(100);
      unfinished = unfinished.filter((file) => existsSync(file));
    }
    await this.#quit();
    await this.#waitForEnd(this.#findRest());
  }

  #temporaryFiles(): string[] {
    return readdirSync(this.#device.temporary).filter((name) => !keptFiles.test(name));
  }
}
