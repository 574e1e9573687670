import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import { Device, type RunningProcess } from '../../e2e/device.ts';
import { Conversation } from './conversation.ts';
import { Random } from './random.ts';
import { checkWords, Script } from './script.ts';
import { readStoredData } from './stored-data.ts';

export interface TortureOptions {
  /** The same choices again, though not to the millisecond. */
  seed: number;
  kills: number;
  say: (text: string) => void;
}

const echoServer = path.resolve(import.meta.dirname, '../../src/main/lib/mcp/test/echo-server.mjs');
/** A record for support that every start adds to. */
const keptFile = 'devizovev-userdata-diagnostics.log';

const isServices = ({ command }: RunningProcess): boolean => command.includes('/local-backend/');
const isApplication = ({ command }: RunningProcess): boolean => command.includes('/main/index.js');
const isBrowser = ({ command }: RunningProcess): boolean => command.includes('chrom');
/** The one that started all others of the browser. */
const isMainBrowser = ({ command }: RunningProcess): boolean =>
  command.includes('--remote-debugging-pipe') && !command.includes('--type=');

/** People who go on with their conversations, whatever is killed meanwhile. Fails when they lose anything. */
export class Torture {
  readonly #options: TortureOptions;
  readonly #device = new Device();
  readonly #random: Random;
  readonly #conversations: Conversation[];

  constructor(options: TortureOptions) {
    this.#options = options;
    this.#random = new Random(options.seed);
    const parts = { device: this.#device, random: this.#random, script: new Script(this.#random) };
    this.#conversations = ['Ada', 'Bo', 'Cleo'].map((name) => new Conversation({ ...parts, name }));
  }

  async run(): Promise<void> {
    const { kills, say } = this.#options;
    const { rpc } = this.#device;
    try {
      await this.#device.startServices();
      this.#device.launch();
      await this.#device.connect();
      await this.#device.signIn();
      await rpc.agent.setMode.mutate({ mode: 'full_access' });
      const config = { command: process.execPath, args: [echoServer, 'stubborn'] };
      await rpc.mcp.createCustomMcpServer.mutate({ serverName: 'echo', config });
      for (let count = 1; count <= kills; count++) {
        const victim = this.#random.pick(victims);
        await this.#workUntil(() => {
          say(`${count} ${victim}`);
          return this.#kill[victim]();
        });
      }
      await this.#finish();
    } finally {
      await this.#device.dispose();
    }
  }

  /** Everybody is at work when it happens. */
  async #workUntil(accident: () => Promise<void>): Promise<void> {
    const end = new AbortController();
    const failures: unknown[] = [];
    const work = this.#conversations.map((conversation) =>
      conversation.use(end.signal).catch((error: unknown) => {
        if (!end.signal.aborted) failures.push(error);
      }),
    );
    await delay(this.#random.between(100, 5000));
    end.abort();
    if (failures.length > 0) throw failures[0];
    await accident();
    await Promise.all(work);
  }

  readonly #kill = {
    application: async (): Promise<void> => {
      this.#device.application!.kill('SIGKILL');
      await this.#restart();
    },

    /** Twice, the second time while it starts. */
    start: async (): Promise<void> => {
      this.#device.application!.kill('SIGKILL');
      await this.#checkEnd();
      this.#device.launch();
      await delay(this.#random.between(0, 1500));
      await this.#kill.application();
    },

    browser: async (): Promise<void> => {
      const application = this.#device.application!;
      killOne(this.#device.processes().filter(isMainBrowser));
      const ended = once(application, 'exit');
      const isBack = await Promise.race([
        this.#device.connect().then(() => true),
        ended.then(() => false),
      ]);
      // When it happens too often, the application gives up and ends in order.
      if (!isBack) await this.#restart();
    },

    services: async (): Promise<void> => {
      this.#device.services!.kill('SIGKILL');
      await once(this.#device.services!, 'exit');
      await this.#device.startServices();
    },

    child: async (): Promise<void> => {
      const children = this.#device
        .processes()
        .filter((one) => !isServices(one) && !isApplication(one) && !isBrowser(one));
      if (children.length > 0) killOne([this.#random.pick(children)]);
    },
  };

  async #restart(): Promise<void> {
    await this.#checkEnd();
    this.#device.launch();
    await this.#device.connect();
    const left = this.#temporaryFiles();
    if (left.length > 1) throw new Error(`Temporary files stay behind: ${left.join(' ')}`);
  }

  /** The application has just ended, in order or not. */
  async #checkEnd(): Promise<void> {
    const endedAt = Date.now();
    const remaining = (): RunningProcess[] =>
      this.#device.processes().filter((one) => !isServices(one));
    while (remaining().length > 0) {
      if (Date.now() > endedAt + 10_000) {
        const commands = remaining().map(({ command }) => command.slice(0, 300));
        throw new Error(`Processes stay behind:\n${commands.join('\n')}`);
      }
      await delay(50);
    }
    const stored = readStoredData(this.#device.userData);
    for (const conversation of this.#conversations) conversation.check(stored, endedAt);
    checkWords([...stored.values()].flatMap(({ answers }) => answers));
    const callsFile = path.join(this.#device.home, 'calls');
    const calls = existsSync(callsFile) ? readFileSync(callsFile, 'utf8').trim().split('\n') : [];
    if (new Set(calls).size < calls.length) throw new Error(`A tool ran twice: ${calls.join(' ')}`);
  }

  /** Lets everybody come to an end, and quits. */
  async #finish(): Promise<void> {
    const { application, userData } = this.#device;
    const deadline = Date.now() + 120_000;
    for (const conversation of this.#conversations) {
      while (!(await conversation.isDone())) {
        if (Date.now() > deadline) throw new Error('A conversation does not come to its end');
        await delay(100);
      }
    }
    application!.kill('SIGTERM');
    const [exitCode] = await once(application!, 'exit');
    if (exitCode !== 0) throw new Error(`The application ended with ${exitCode}`);
    await this.#checkEnd();
    const locks = readdirSync(userData).filter((name) => name.startsWith('Singleton'));
    const left = [...this.#temporaryFiles(), ...locks];
    if (left.length > 0) throw new Error(`Files stay behind: ${left.join(' ')}`);
  }

  #temporaryFiles(): string[] {
    return readdirSync(this.#device.temporary).filter((name) => name !== keptFile);
  }
}

/** The application itself more often than what belongs to it. */
const victims = ['application', 'application', 'start', 'browser', 'services', 'child'] as const;

function killOne([target]: RunningProcess[]): void {
  if (target) process.kill(target.pid, 'SIGKILL');
}
