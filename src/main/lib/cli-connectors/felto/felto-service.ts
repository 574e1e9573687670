import { rm } from 'node:fs/promises';
import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CliRun } from '../road/run-cli.ts';
import type { RunTool, ToolService } from '../service-tools/tool-service.ts';
import type { SignInStep } from '../service-tools/sign-in.ts';
import { hasFeltoAuthenticationOverride, isFeltoSignIn } from './felto-arguments.ts';
import { createFeltoAuthorizationUrlReader } from './sign-in-page.ts';
import type { FeltoTicket } from './sign-in-ticket.ts';

interface Deps {
  /** Returns the script that starts the tool. */
  findLauncher: () => Promise<string>;
  getOrigin: () => string;
  getLoginOrigins: () => string[];
  requestTicket: (origin: string, signal: AbortSignal) => Promise<FeltoTicket>;
  openPage: (url: string) => Promise<void>;
  getSkillsDirectory: () => string;
}

interface LoginState {
  ok: boolean;
  can_auto_use: boolean;
  status: 'ok' | 'authorization_required';
}

const signInTimeoutMs = 10 * 60_000;
const stepTimeoutMs = 60_000;
const pageFailure =
  'FELTO_BROWSER_OPEN_FAILED: Unable to open the authorization page. OAuth was stopped; do not retry automatically.';
const stateSchema = z.object({
  ok: z.boolean(),
  can_auto_use: z.boolean(),
  status: z.unknown().optional(),
});

/** Node adds the arguments that it reads from standard input, because others could see those of the process. */
const privateArguments =
  'data:text/javascript,import{readFileSync}from"node:fs";process.argv.push(...JSON.parse(readFileSync(0,"utf8")))';

/** Runs the tool of the low-code platform, which is a script for Node. */
class FeltoProgram {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async #run(
    run: RunTool,
    args: readonly string[],
    options?: Parameters<RunTool>[1],
  ): Promise<CliRun> {
    return run([await this.#deps.findLauncher(), ...args], options);
  }

  /** Runs what the agent has typed. If the user has to authorise it, the page opens by itself. */
  async runForAgent(run: RunTool, args: readonly string[]): Promise<CliRun> {
    const findPage = createFeltoAuthorizationUrlReader(this.#deps.getLoginOrigins());
    const { signal, abort } = linkedAbort();
    let isOpened = false;
    const result = await this.#run(run, args, {
      signal,
      onOutput: (chunk, stream) => {
        const url = isOpened ? undefined : findPage(chunk, stream);
        if (!url) return;
        isOpened = true;
        this.#deps
          .openPage(url)
          .catch((cause: unknown) => abort(new Error(pageFailure, { cause })));
      },
    });
    signal.throwIfAborted();
    return result;
  }

  async readState(run: RunTool): Promise<LoginState> {
    const check = ['login', '--check', '--endpoint', this.#deps.getOrigin()];
    const { exitCode, ...result } = await this.#run(run, check, { timeoutMs: stepTimeoutMs });
    const output = result.stdout.toString();
    if (/identity[ _-]?mismatch/i.test(output + result.stderr.toString())) {
      throw new Error(t('cliTools.felto.otherAccount'));
    }
    const state = readFeltoLoginState(output);
    if (!state || exitCode > 1) throw new Error(t('cliTools.noAnswer'));
    return state;
  }

  /** Returns false if the user has to sign in on a page. */
  async #signInWithTicket(run: RunTool, signal: AbortSignal): Promise<boolean> {
    const origin = this.#deps.getOrigin();
    try {
      const { exchangeTicket, context } = await this.#deps.requestTicket(origin, signal);
      const args = ['login', '--endpoint', origin, '--exchange-ticket', exchangeTicket];
      await run(['--import', privateArguments, await this.#deps.findLauncher()], {
        input: JSON.stringify([...args, '--ticket-context', JSON.stringify(context)]),
        timeoutMs: stepTimeoutMs,
      });
    } catch (error) {
      signal.throwIfAborted();
      const reason = { error: errorMessage(error) };
      createCategoryLogger('CliConnectors').info('No sign-in ticket for the low-code tool', reason);
      return false;
    }
    return (await this.readState(run)).ok;
  }

  async #signInOnPage(run: RunTool, present: (step: SignInStep) => void): Promise<void> {
    const findPage = createFeltoAuthorizationUrlReader(this.#deps.getLoginOrigins());
    let isPresented = false;
    const { error } = await this.#run(run, ['login', '--endpoint', this.#deps.getOrigin()], {
      timeoutMs: signInTimeoutMs,
      onOutput(chunk, stream) {
        const url = isPresented ? undefined : findPage(chunk, stream);
        if (!url) return;
        isPresented = true;
        present({ url, expiresAt: Date.now() + signInTimeoutMs });
      },
    });
    if (error === 'CLI_TIMEOUT') throw new Error(t('cliTools.signInExpired'));
    if (!(await this.readState(run)).ok) throw new Error(t('cliTools.felto.notAuthorized'));
  }

  readonly signIn: ToolService['signIn'] = async (run, present, signal) => {
    if (!(await this.#signInWithTicket(run, signal))) await this.#signInOnPage(run, present);
  };
}

/** Drives the tool with the account of an identity. */
export function createFeltoService(deps: Deps): ToolService {
  const program = new FeltoProgram(deps);
  return {
    variablePrefix: 'RUZIDEDID_',
    getVariables: (directory) => ({
      ...feltoAuthenticationEnvironment(directory),
      RUZIDEDID_SKILLS_DIR: deps.getSkillsDirectory(),
      // The tool must print the address of the sign-in page.
      FELTO_QUIET: '',
    }),
    readAccount: async (run) => ((await program.readState(run)).ok ? {} : undefined),
    signIn: program.signIn,
    signOut: (directory) => rm(directory, { recursive: true, force: true, maxRetries: 3 }),

    async execute(run, { args }, startSignIn) {
      if (hasFeltoAuthenticationOverride(args)) throw new Error(t('cliTools.felto.override'));
      if (!isFeltoSignIn(args)) return program.runForAgent(run, args);
      let state = await program.readState(run);
      if (!state.ok) {
        const step = await startSignIn(program.signIn);
        if (step?.url) {
          await deps.openPage(step.url);
          throw new Error(t('cliTools.felto.pageOpened'));
        }
        state = await program.readState(run);
      }
      if (!state.ok) throw new Error(t('cliTools.signInInSettings'));
      const stdout = Buffer.from(`${JSON.stringify(state)}\n`);
      return { exitCode: 0, stdout, stderr: Buffer.alloc(0), truncated: false };
    },
  };
}

/** Leads the tool to the identity's sign-in. The empty variables keep it from choosing another account. */
function feltoAuthenticationEnvironment(authDir: string): Record<string, string> {
  const account = ['MODE', 'PROFILE', 'CORP_ID', 'USER_ID'].map((name) => `AUTH_${name}`);
  const unset = [...account, 'ACCESS_TOKEN', 'REFRESH_TOKEN'];
  return {
    ...Object.fromEntries(unset.map((name) => [`RUZIDEDID_${name}`, ''])),
    VADODAZIZ_EVOVIREVUDU_DIDI: 'desktop',
    RUZIDEDID_AUTH_DIR: authDir,
    RUZIDEDID_ENV: `nuvikwork-${sha256Hex(authDir)}`,
  };
}

/** Other lines may stand around the state. */
function readFeltoLoginState(output: string): LoginState | undefined {
  for (const text of [output, ...output.split('\n').toReversed()]) {
    const { data } = stateSchema.safeParse(parseJson(text));
    if (!data) continue;
    const ok = data.ok && data.can_auto_use && data.status === 'ok';
    return { ok, can_auto_use: ok, status: ok ? 'ok' : 'authorization_required' };
  }
  return undefined;
}
