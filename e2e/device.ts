import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  closeSync,
  copyFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { createTRPCClient, type TRPCClient, TRPCClientError } from '@trpc/client';
import { observable } from '@trpc/server/observable';
import type { Browser, Page } from 'playwright-core';
import type { AppRouter } from '#main/rpc/router.ts';
import { addressMapFile, readAddressMap } from '#services/local-backend/backend.ts';
import { createMappedFetch } from '#services/local-backend/test-backend.ts';
import type { AddressMap } from '#shared/address-map.ts';
import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { STANDARD_INDUSTRY_CODE } from '#shared/industry-editions/records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { RpcCall, RpcReply } from '#shared/rpc/channel.ts';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import { mainProcessVariables, nodeOptions } from '../scripts/setup.mjs';
import { connectToBrowser } from './browser-connection.ts';
import { createBrowserProgram } from './browser-program.ts';

export interface RunningProcess {
  pid: number;
  command: string;
  /** The variables that it was started with. */
  environment: string;
}

const servicesProgram = 'dist/local-backend/index.js';
const controlToken = 'device';
const timeoutMs = 90_000;
/** Most scripts of a journey end before optimised code would pay off, and other threads only divide the work. */
const thriftyNodeOptions = ['--no-opt', '--liftoff-only', '--single-threaded-gc'];
/** Let programs keep the memory that they have freed, because the system takes long to give it out again. */
const thriftyVariables = {
  MALLOC_TRIM_THRESHOLD_: '1000000000',
  MALLOC_TOP_PAD_: '8388608',
  // OpenCode otherwise spends a third of its start on giving memory back.
  MIMALLOC_PURGE_DELAY: '-1',
};

/**
 * Runs the built application and the local services in isolated directories, and can find every process that
 * they start.
 */
export class Device {
  readonly #root = mkdtempSync(path.join(realpathSync(tmpdir()), 'device-'));
  readonly home: string;
  readonly temporary = path.join(this.#root, 'tmp');
  /** The folder in the home folder where programs of this system keep their data. */
  dataFolder = '.config';
  /** Collects the programs' standard error output. */
  readonly #complaints = path.join(this.#root, 'complaints.log');
  readonly #thriftyBrowser = createBrowserProgram(
    path.join(this.#root, 'browser'),
    thriftyBrowserOptions,
  );
  servicesFolder = path.join(this.#root, 'services');
  /** Set it to false to meet the tour that greets a new user. */
  hasSeenTour = true;
  /**
   * Saves half of a journey's processor time: the page skips animations, no script is optimised, and the programs use
   * more memory and fewer processes. Set it to false before the start to measure the application as users have it.
   */
  savesProcessorTime = true;
  /** Set it to true before the start to meet the sandbox that switches itself on. */
  hasAutomaticSandbox = false;
  /** Set it to true before the start to have the application wait for `announceServices`, as under `npm start`. */
  announcesServices = false;
  /** Further environment variables of the application, such as the address of a server that stands in for another. */
  variables: NodeJS.ProcessEnv = {};
  #application: ChildProcess | undefined;
  #services: ChildProcess | undefined;
  #browser: Browser | undefined;
  #page: Page | undefined;
  #lastCall = 0;

  constructor({ homeName = 'home' } = {}) {
    this.home = path.join(this.#root, homeName);
    mkdirSync(this.home);
    mkdirSync(this.temporary);
  }

  get userData(): string {
    return path.join(this.home, this.dataFolder, 'ZevudAzevUD');
  }

  /** The file that holds the port through which tests drive the browser. */
  get debuggingPortFile(): string {
    return path.join(this.userData, 'shell/browser/DevToolsActivePort');
  }

  /** Calls the application's RPC procedures through its page. */
  readonly rpc: TRPCClient<AppRouter> = createTRPCClient<AppRouter>({
    links: [
      () =>
        ({ op: { type, path: procedure, input } }) =>
          observable((observer) => {
            const call = { type, path: procedure, input };
            within(procedure, this.#ask(call)).then(
              (data) => {
                observer.next({ result: { type: 'data', data } });
                observer.complete();
              },
              (error: Error) => observer.error(TRPCClientError.from(error)),
            );
          }),
    ],
  });

  /** Returns the most recently started application process. */
  get application(): ChildProcess {
    if (!this.#application) throw new Error('The application was not started');
    return this.#application;
  }

  get services(): ChildProcess {
    if (!this.#services) throw new Error('The services were not started');
    return this.#services;
  }

  /** Returns the page of the main window. */
  get page(): Page {
    if (!this.#page) throw new Error('The application has no page yet');
    return this.#page;
  }

  get addressMap(): AddressMap {
    return readAddressMap(this.servicesFolder)!;
  }

  async startServices({ hasTestAccounts = true } = {}): Promise<void> {
    const program = this.#spawn(servicesProgram, ['--folder', this.servicesFolder], {
      NUVIKWORK_BACKEND_TEST_ACCOUNTS: hasTestAccounts ? '1' : undefined,
    });
    this.#services = program;
    const lines = createInterface(program.stdout!);
    const started = Promise.race([once(lines, 'line'), once(lines, 'close')]);
    const [line] = await within('The start of the services', started);
    if (!line) throw new Error('The local services have ended');
    await this.configureServices();
  }

  /** Signs in a user who is new here, and takes back what was arranged in the services or chosen for the device. */
  async beginAnew(): Promise<void> {
    await this.rpc.auth.logout.mutate();
    await this.control('begin-anew', {});
    await this.configureServices();
    // It can name a model server.
    rmSync(path.join(this.home, '.zevudazevud/.env'), { force: true });
    await this.page.evaluate(() => localStorage.clear());
    if (this.hasSeenTour) await rememberTour(this.page);
    await this.signIn();
    await this.rpc.agent.setMode.mutate({ mode: 'request_approval' });
    await this.rpc.industryEditions.select.mutate({ industryCode: STANDARD_INDUSTRY_CODE });
    await this.rpc.app.setLanguage.mutate({ language: 'en', isChosen: false, isStart: false });
    await this.page.goto(new URL('/index.html', this.page.url()).href);
  }

  protected async configureServices(): Promise<void> {
    // A suggestion is one more model request after each turn, which would take the answers that journeys arrange.
    const key = 'agent.prompt-suggestions.enabled';
    await this.control('configuration', { namespace: 'feature', key, value: false });
    if (this.hasAutomaticSandbox) return;
    // Most journeys are about commands on the host.
    const gate = { namespace: 'feature', key: 'sandbox.auto-enable.linux', value: false };
    await this.control('configuration', gate);
  }

  /** Puts files into a folder of the local services, for example an application that their market then offers. */
  writeServiceFiles(folder: string, files: Readonly<Record<string, string | Uint8Array>>): void {
    for (const [name, content] of Object.entries(files)) {
      const file = path.join(this.servicesFolder, folder, name);
      mkdirSync(path.dirname(file), { recursive: true });
      writeFileSync(file, content);
    }
  }

  /** Calls a control route of the local services; see their `services.ts`. */
  async control(route: string, body: unknown): Promise<unknown> {
    const ask = createMappedFetch(this.addressMap);
    const headers = { authorization: `Bearer ${controlToken}` };
    const request = { method: 'POST', headers, body: JSON.stringify(body) };
    const answer = await ask(`${serviceOrigins.api}/control/${route}`, request);
    if (!answer.ok) throw new Error(`${route}: ${answer.status} ${await answer.text()}`);
    return answer.json();
  }

  /** Resolves when the main window shows its page. */
  async startApplication(args: string[] = []): Promise<void> {
    this.launch(args);
    await this.connect();
    await this.page.locator('#root > *').first().waitFor();
  }

  /** Spawns the application without waiting for it to start. */
  launch(args: string[] = [], variables?: NodeJS.ProcessEnv): ChildProcess {
    rmSync(this.debuggingPortFile, { force: true });
    this.#application = this.#spawn('dist/main/index.js', args, {
      ...(!this.savesProcessorTime && mainProcessVariables),
      ...this.variables,
      ...variables,
    });
    return this.#application;
  }

  /** Spawns a packaged copy, which brings its own services. */
  launchPackaged(launcher: string, variables?: NodeJS.ProcessEnv): ChildProcess {
    rmSync(this.debuggingPortFile, { force: true });
    this.servicesFolder = path.join(this.home, '.local/share/nuvikwork-local-services');
    const env = { ...this.#environment(), ...this.variables, ...variables };
    const complaints = openSync(this.#complaints, 'a');
    this.#application = spawn(launcher, [], {
      env,
      cwd: this.home,
      stdio: ['ignore', 'ignore', complaints],
    });
    closeSync(complaints);
    return this.#application;
  }

  /** Lets the application use the services, which starts most of its own. */
  announceServices(): void {
    this.application.send('services-ready');
  }

  /** Resolves when the page is connected to the application. Call it again after a browser restart. */
  async connect(): Promise<void> {
    await withDeadline(
      timeoutMs,
      async (signal) => {
        for (;;) {
          try {
            this.#page = await this.#findPage();
            await this.#ask({ type: 'query', path: 'app.info' });
            if (this.hasSeenTour) await rememberTour(this.page);
            return;
          } catch {
            await delay(50, signal);
          }
        }
      },
      { what: 'The start of the application' },
    );
  }

  /** Kills the application as a crash would. */
  crash(): void {
    this.application.kill('SIGKILL');
  }

  /** Kills the local services, and resolves when others have taken their place. */
  async crashServices(): Promise<void> {
    this.signalServices('SIGKILL');
    await exitCode(this.services);
    await this.startServices();
  }

  signalServices(signal: NodeJS.Signals): void {
    this.services.kill(signal);
  }

  /** Sends the termination signal to the application and returns its exit code. */
  async quit(): Promise<number | null> {
    this.application.kill('SIGTERM');
    return within('The end of the application', exitCode(this.application));
  }

  async signIn(identity = 'local'): Promise<void> {
    const page = await this.rpc.auth.startLogin.mutate();
    await Promise.all([this.rpc.auth.waitForLogin.mutate(), this.chooseIdentity(page, identity)]);
  }

  /** Picks an identity on the sign-in page, as the user would in a browser. */
  async chooseIdentity(signInPage: string, identity = 'local'): Promise<void> {
    const { hostname, pathname, search } = new URL(signInPage);
    const address = `http://127.0.0.1:${this.addressMap.hosts[hostname]}${pathname}${search}`;
    await fetch(address, { method: 'POST', body: new URLSearchParams({ identity }) });
  }

  /** Returns the device's running processes, without zombies. */
  processes(): RunningProcess[] {
    return readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap((pid) => {
        const command = readProcessFile(pid, 'cmdline').replaceAll('\0', ' ').trim();
        const environment = readProcessFile(pid, 'environ');
        const isOurs = (environment + command).includes(this.#root);
        return isOurs && command ? [{ pid: Number(pid), command, environment }] : [];
      });
  }

  /** Copies the logs to `folder` for debugging. */
  keepLogs(folder: string): void {
    cpSync(path.join(this.userData, 'logs'), folder, { recursive: true });
    copyFileSync(this.#complaints, path.join(folder, 'complaints.log'));
  }

  async dispose(): Promise<void> {
    for (const { pid } of this.processes()) killProcess(pid);
    while (this.processes().length > 0) await delay(20);
    rmSync(this.#root, { recursive: true });
  }

  #spawn(program: string, args: string[], variables: NodeJS.ProcessEnv = {}): ChildProcess {
    const env = { ...this.#environment(), ...variables };
    const complaints = openSync(this.#complaints, 'a');
    const hasChannel = program === servicesProgram || this.announcesServices;
    const options = this.savesProcessorTime ? thriftyNodeOptions : nodeOptions;
    const child = spawn(process.execPath, [...options, program, ...args], {
      env,
      // The services end with the process at the other end of their IPC channel.
      stdio: ['ignore', 'pipe', complaints, hasChannel ? 'ipc' : 'ignore'],
    });
    closeSync(complaints);
    // Drain the pipe, because a full one would block the program.
    child.stdout!.resume();
    return child;
  }

  #environment(): NodeJS.ProcessEnv {
    return {
      PATH: process.env.PATH,
      CHROMIUM: this.savesProcessorTime ? this.#thriftyBrowser : process.env.CHROMIUM,
      ...(this.savesProcessorTime && thriftyVariables),
      HOME: this.home,
      TMPDIR: this.temporary,
      SHELL_MODE: 'headless',
      SHELL_TEST: '1',
      NUVIKWORK_ADDRESS_MAP: this.#services && addressMapFile(this.servicesFolder),
      NUVIKWORK_BACKEND_CONTROL_TOKEN: controlToken,
    };
  }

  async #findPage(): Promise<Page> {
    if (this.#page && !this.#page.isClosed()) return this.#page;
    const [port, address] = readFileSync(this.debuggingPortFile, 'utf8').split('\n');
    if (!this.#browser?.isConnected()) {
      this.#browser = await connectToBrowser(`ws://127.0.0.1:${port}${address}`);
    }
    const pages = this.#browser.contexts().flatMap((context) => context.pages());
    const page = pages.find((candidate) => candidate.url().endsWith('/index.html'));
    if (!page) throw new Error('The main window is not there yet');
    page.setDefaultTimeout(60_000);
    if (this.savesProcessorTime) await page.emulateMedia({ reducedMotion: 'reduce' });
    return page;
  }

  async #ask(call: Omit<RpcCall, 'id'>): Promise<unknown> {
    // The page's own calls use positive ids.
    const request: RpcCall = { id: --this.#lastCall, ...call };
    const reply = await this.page.evaluate(
      (sent) =>
        new Promise<RpcReply>((resolve, reject) => {
          const channel = window.shell.channel('rpc');
          const stop = channel.listen(
            (message) => {
              const answer = message as RpcReply;
              if (answer.id !== sent.id) return;
              stop();
              resolve(answer);
            },
            () => reject(new Error('RPC_CHANNEL_CLOSED')),
          );
          channel.post(sent);
        }),
      request,
    );
    if ('error' in reply) throw TRPCClientError.from({ error: reply.error } as never);
    return 'data' in reply ? reply.data : undefined;
  }
}

/** Does what another window does when the user has finished or skipped the tour there. An open one closes. */
async function rememberTour(page: Page): Promise<void> {
  await page.evaluate(() => {
    localStorage.setItem('onboarding-seen', 'true');
    window.dispatchEvent(new StorageEvent('storage', { key: 'onboarding-seen' }));
  });
}

function within<Value>(what: string, work: Promise<Value>): Promise<Value> {
  return withDeadline(timeoutMs, () => work, { what });
}

export async function exitCode(child: ChildProcess): Promise<number | null> {
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
  return child.exitCode;
}

export function killProcess(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // The process has already exited.
  }
}

function readProcessFile(pid: string, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8');
  } catch {
    return '';
  }
}
