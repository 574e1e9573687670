import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import { Device, exitCode, killProcess, type RunningProcess } from '../../e2e/device.ts';
import { Conversation } from './conversation.ts';
import { Random } from './random.ts';
import { checkWords, Script } from './script.ts';
import { readStoredData } from './stored-data.ts';

/** The failures to inject. With "start" the application is killed twice, the second time during start-up. */
export const accidents = ['application', 'start', 'quit', 'browser', 'services', 'child'] as const;

type Accident = (typeof accidents)[number];

interface TortureOptions {
  /** The same seed repeats the same choices, though not their exact timing. */
  seed: number;
  accidents: Accident[];
  /** The longest time that the users work before each failure. */
  longestWork: number;
  say: (text: string) => void;
}

const echoServer = path.resolve(import.meta.dirname, '../../src/main/lib/mcp/test/echo-server.mjs');
/** The start-up diagnostics log, which is expected to stay in the temporary directory. */
const keptFile = 'devizovev-userdata-diagnostics.log';

const isServices = ({ command }: RunningProcess): boolean => command.includes('/local-backend/');
const isApplication = ({ command }: RunningProcess): boolean => command.includes('/main/index.js');
const isBrowser = ({ command }: RunningProcess): boolean => command.includes('chrom');
/** Returns whether this is the browser's main process rather than one of its children. */
const isMainBrowser = ({ command }: RunningProcess): boolean =>
  command.includes('--remote-debugging-pipe') && !command.includes('--type=');

/** Simulates users who keep working while processes are killed. Throws as soon as any data is lost. */
export class Torture {
  readonly #options: TortureOptions;
  readonly #device = new Device();
  readonly #random: Random;
  readonly #conversations: Conversation[];

  constructor(options: TortureOptions) {
    this.#options = options;
    this.#random = new Random(options.seed);
    const parts = { device: this.#device, random: this.#random, script: new Script(this.#random) };
    this.#conversations = ['Ada', 'Bo', 'Cleo'].map(
      (name) => new Conversation({ ...parts, name, isImpatient: name === 'Cleo' }),
    );
  }

  async run(): Promise<void> {
    try {
      await this.#begin();
      for (const [index, accident] of this.#options.accidents.entries()) {
        await this.#workUntil(() => {
          this.#options.say(`${index + 1} ${accident}`);
          return this.#cause[accident]();
        });
      }
      await this.#finish();
    } catch (error) {
      const logs = `dist/failed/torture-${this.#options.seed}`;
      this.#device.keepLogs(logs);
      this.#options.say(`What the programs said: ${logs}`);
      throw error;
    } finally {
      await this.#device.dispose();
    }
  }

  async #begin(): Promise<void> {
    await this.#device.startServices();
    // The first start does the most work, so it has the most to leave half done.
    await this.#killStart();
    await this.#device.startApplication();
    await this.#device.signIn();
    const { agent, mcp } = this.#device.rpc;
    await agent.setMode.mutate({ mode: 'full_access' });
    const config = { command: process.execPath, args: [echoServer, 'stubborn'] };
    await mcp.createCustomMcpServer.mutate({ serverName: 'echo', config });
  }

  /** Injects the failure while all conversations are busy. */
  async #workUntil(accident: () => Promise<void>): Promise<void> {
    const end = new AbortController();
    const failures: unknown[] = [];
    const work = this.#conversations.map((conversation) =>
      conversation.use(end.signal).catch((error: unknown) => {
        if (!end.signal.aborted) failures.push(error);
      }),
    );
    await delay(this.#random.between(100, this.#options.longestWork));
    end.abort();
    if (failures.length > 0) throw failures[0];
    await accident();
    await Promise.all(work);
  }

  readonly #cause: Record<Accident, () => Promise<void>> = {
    application: async () => {
      this.#device.application.kill('SIGKILL');
      await this.#restart();
    },
    start: async () => {
      this.#device.application.kill('SIGKILL');
      await this.#checkEnd();
      await this.#killStart();
      await this.#restart();
    },
    quit: async () => {
      await this.#quit();
      await this.#restart();
    },
    browser: async () => {
      const { application } = this.#device;
      this.#killOne(isMainBrowser);
      // The application exits when its browser crashes too often.
      await Promise.race([this.#device.connect(), exitCode(application)]);
      if (application.exitCode !== null) await this.#restart();
    },
    services: async () => {
      this.#device.services.kill('SIGKILL');
      await once(this.#device.services, 'exit');
      await this.#device.startServices();
    },
    child: async () =>
      this.#killOne((one) => !isServices(one) && !isApplication(one) && !isBrowser(one)),
  };

  async #killStart(): Promise<void> {
    this.#device.launch();
    await delay(this.#random.between(0, 1500));
    this.#device.application.kill('SIGKILL');
    await this.#checkEnd();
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
    await this.#checkEnd();
    await this.#device.startApplication();
    const files = this.#temporaryFiles();
    if (files.length > 1) throw new Error(`Temporary files stay behind: ${files.join(' ')}`);
  }

  /**
   * Checks that an application that has just exited, cleanly or not, kept all data and left no process behind.
   */
  async #checkEnd(): Promise<void> {
    const endedAt = Date.now();
    const findRest = (): RunningProcess[] =>
      this.#device.processes().filter((one) => !isServices(one));
    while (findRest().length > 0) {
      if (Date.now() > endedAt + 10_000) {
        const commands = findRest().map(({ command }) => command.slice(0, 300));
        throw new Error(`Processes stay behind:\n${commands.join('\n')}`);
      }
      await delay(20);
    }
    const stored = readStoredData(this.#device.userData);
    for (const conversation of this.#conversations) conversation.check(stored, endedAt);
    checkWords([...stored.values()].flatMap(({ answers }) => answers));
    const callsFile = path.join(this.#device.home, 'calls');
    const calls = existsSync(callsFile) ? readFileSync(callsFile, 'utf8').trim().split('\n') : [];
    if (new Set(calls).size < calls.length) throw new Error(`A tool ran twice: ${calls.join(' ')}`);
  }

  /** Lets every conversation finish, then checks that only their data remains. */
  async #finish(): Promise<void> {
    const deadline = Date.now() + 120_000;
    for (const conversation of this.#conversations) {
      while (!(await conversation.isDone())) {
        if (Date.now() > deadline) throw new Error('A conversation does not come to its end');
        await delay(100);
      }
    }
    await this.#quit();
    await this.#checkEnd();
    const locks = readdirSync(this.#device.userData).filter((name) => name.startsWith('Singleton'));
    const files = [...this.#temporaryFiles(), ...locks];
    if (files.length > 0) throw new Error(`Files stay behind: ${files.join(' ')}`);
  }

  #temporaryFiles(): string[] {
    return readdirSync(this.#device.temporary).filter((name) => name !== keptFile);
  }
}
